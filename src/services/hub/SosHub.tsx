/*
 * Offers two catalogues of help, for companies and for people, and turns the choice into a ready
 * message for the helper's Telegram chat. The outer component holds just the tab; the chip, the
 * search text and the chosen task live in the catalogue. Its key is the tab, so switching tabs
 * mounts a new catalogue and drops all three. Without a support chat the page is for reading only:
 * tasks are no buttons and the request block is absent.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { openOutside } from '../../kit/open-outside';
import { Tabs } from '../../kit/Tabs';
import { TextField } from '../../kit/TextField';
import { SUPPORT_CHAT_URL } from '../../platform/build';
import {
  filterSosTasks,
  SOS_COMPANY_CHIPS,
  SOS_COMPANY_TASKS,
  SOS_PEOPLE_CHIPS,
  SOS_PEOPLE_TASKS,
  type SosTask,
} from './sos-tasks';
import '../page.css';
import './SosHub.css';

/**
 * The request is what the message asks for while no task is chosen.
 */
const TABS = {
  co: {
    name: 'Компаниям',
    lead: 'Аудит и помощь компаниям. Цена под задачу.',
    chips: SOS_COMPANY_CHIPS,
    tasks: SOS_COMPANY_TASKS,
    searchLabel: 'Найти услугу',
    searchExample: 'Утечка, серверы, экономика…',
    request: 'помощь компании',
  },
  people: {
    name: 'Людям',
    lead: 'Помощь с телефоном, интернетом и сервисами.',
    chips: SOS_PEOPLE_CHIPS,
    tasks: SOS_PEOPLE_TASKS,
    searchLabel: 'Найти вопрос',
    searchExample: 'Звук, Wi-Fi, фото…',
    request: 'помощь человеку',
  },
};

type TabId = keyof typeof TABS;

/**
 * Object.keys gives plain strings, hence the cast. The tabs stand in the order in which TABS lists
 * them.
 */
const TAB_NAMES = (Object.keys(TABS) as TabId[]).map((id) => ({ id, name: TABS[id].name }));

/** What the helpers do. A request only opens their chat with a text; the user sends it there. */
export function SosHub() {
  const [tabId, setTabId] = useState<TabId>('co');
  return (
    <div className="service-page sos">
      <p className="service-lead">
        {TABS[tabId].lead} <SosHelp />
      </p>
      <Tabs label="Кому помочь" tabs={TAB_NAMES} value={tabId} onChange={setTabId} />
      <Catalogue key={tabId} tab={TABS[tabId]} />
    </div>
  );
}

function SosHelp() {
  return (
    <HelpPopover title="Как работает SOS" support>
      <p>
        {SUPPORT_CHAT_URL &&
          'Выберите задачу – откроется Telegram помощника с готовым текстом, отправляете вы сами. '}
        Для компаний: безопасность, инциденты, инфраструктура, бизнес, автоматизация. Для людей:
        устройство, интернет, общение, сервисы, безопасность.
      </p>
    </HelpPopover>
  );
}

function Catalogue({ tab }: { tab: (typeof TABS)[TabId] }) {
  // The first chip is active from the start. This initial value is read once per mount, which is
  // why the caller has to give each tab its own key.
  const [chip, setChip] = useState(tab.chips[0] ?? '');
  const [query, setQuery] = useState('');
  // A task's title, or "" for none. Titles also serve as React keys, so within a tab they must
  // differ, or two tasks would light up together. Choosing the same task again doesn't clear it.
  const [chosen, setChosen] = useState('');
  // The filter affects just the list: a chosen task that it hides remains chosen and still goes
  // into the request.
  const tasks = filterSosTasks(tab.tasks, chip, query);
  // With nothing chosen on the companies' tab this reads "Нужна помощь: помощь компании". It is
  // encoded before it joins the address, since spaces and Cyrillic can't stand there raw.
  const request = `Нужна помощь: ${chosen || tab.request}`;
  return (
    <>
      <TextField
        type="search"
        aria-label={tab.searchLabel}
        placeholder={tab.searchExample}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <fieldset className="sos-chips" aria-label="Направления">
        {tab.chips.map((name) => (
          <Button key={name} aria-pressed={name === chip} onClick={() => setChip(name)}>
            {name}
          </Button>
        ))}
      </fieldset>
      {tasks.length === 0 && (
        <p className="sos-nothing">
          Ничего не нашлось{SUPPORT_CHAT_URL && ' – опишите задачу своими словами ниже'}.
        </p>
      )}
      <ul className="sos-tasks">
        {tasks.map((task) => (
          <li key={task.title}>
            <Task task={task} isChosen={task.title === chosen} onChoose={setChosen} />
          </li>
        ))}
      </ul>
      {SUPPORT_CHAT_URL && (
        <div className="sos-request">
          <p>{chosen ? `Запрос: ${chosen}` : 'Выберите задачу'}</p>
          <Button
            kind="primary"
            onClick={() => openOutside(`${SUPPORT_CHAT_URL}?text=${encodeURIComponent(request)}`)}
          >
            Написать помощнику
          </Button>
        </div>
      )}
    </>
  );
}

interface TaskProps {
  task: SosTask;
  isChosen: boolean;
  /**
   * Gets the title, which the catalogue compares with each task to find the pressed one.
   */
  onChoose: (title: string) => void;
}

/** There is nothing to choose for where nobody can be asked. */
function Task({ task, isChosen, onChoose }: TaskProps) {
  const { title, category, description, result } = task;
  const content = (
    <>
      <small>{category}</small>
      <b>{title}</b>
      <span>{description}</span>
      {result && <span>Результат: {result}</span>}
    </>
  );
  // A plain block rather than a disabled button, so that keyboard and screen reader users meet no
  // control that does nothing.
  if (!SUPPORT_CHAT_URL) return <div className="sos-task">{content}</div>;
  return (
    <button
      type="button"
      className="sos-task"
      aria-pressed={isChosen}
      onClick={() => onChoose(title)}
    >
      {content}
    </button>
  );
}
