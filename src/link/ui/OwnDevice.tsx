import { HelpPopover } from '../../kit/HelpPopover';
import { ToggleRow } from '../../kit/SettingsRow';
import { canCall } from '../../platform/can-call';
import { errorText, Failure } from '../../platform/failure';
import { useSettings } from '../../platform/settings';
import { formatDeskId, getLinkDeskId, linkCapabilities, ownLinkKind } from '../desk-id';
import { announceLinkCard } from '../link';
import { useIsControlled } from '../state';
import { LINK_DEVICE_NAMES, linkAccessText } from './hub-texts';
import { OwnPin } from './OwnPin';
import './OwnDevice.css';

/** What others need to come here, and whether they get it. */
export function OwnDevice() {
  const kind = ownLinkKind();
  const isOpen = useSettings((settings) => settings.linkOpen);
  const number = getLinkDeskId();
  const access = linkCapabilities(kind, isOpen);
  const isComputer = kind === 'windows';
  const isControlled = useIsControlled();

  function setOpen(linkOpen: boolean): void {
    useSettings.getState().patch({ linkOpen });
    void announceLinkCard();
  }

  return (
    <section className="link-plate link-own" aria-label="Это устройство">
      <div className="link-number">
        <p>Номер этого устройства</p>
        {number ? <b translate="no">{formatDeskId(number)}</b> : <i>номер недоступен</i>}
      </div>
      <div className="link-access">
        {canCall() ? linkAccessText(access) : errorText(new Failure('calls_unsupported'))}{' '}
        <LinkHelp hasNumber={number !== null} />
      </div>
      <ToggleRow
        title="Доступ без подтверждения"
        checked={access.unattended}
        disabled={!isComputer || isControlled}
        onChange={setOpen}
      />
      {isComputer && <OwnPin />}
      {isControlled && (
        <p className="link-note" role="status">
          Пока идёт управление, PIN и разрешения здесь не меняются.
        </p>
      )}
    </section>
  );
}

function LinkHelp({ hasNumber }: { hasNumber: boolean }) {
  const kind = ownLinkKind();
  const isOpen = useSettings((settings) => settings.linkOpen);
  const { screen, control, unattended } = linkCapabilities(kind, isOpen);
  const controlText = unattended ? 'да, сразу после PIN' : 'да, кнопкой в сеансе';
  return (
    <HelpPopover title="Что умеет Link" support>
      <p>Устройство: {LINK_DEVICE_NAMES[kind]}.</p>
      <ul>
        <li>Показать экран: {screen ? 'да, в сеансе и в звонке' : 'нет'}</li>
        <li>Управление: {control ? controlText : 'нет'}</li>
        <li>Файлы: да</li>
        <li>Доступ без подтверждения: {unattended ? 'да' : 'нет'}</li>
      </ul>
      <p>
        Свой номер и PIN читают здесь. На вкладке Link ник нажимают дважды: начинается связь и
        открывается окно. Номер и PIN вписывают ниже и нажимают «Открыть».
      </p>
      <p>
        Снимите «пускать» у человека, которому этот компьютер открывать не надо. Выключить доступ
        целиком можно галочкой сверху.
      </p>
      {!hasNumber && <p>Номер не сохранился: хранилище приложения недоступно.</p>}
      <p>Окно входа Windows и запрос администратора не нажимаются.</p>
    </HelpPopover>
  );
}
