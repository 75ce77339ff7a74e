import { Button } from '../../kit/Button';
import { ASSISTANT_HUMORS } from '../../platform/assistant-prefs';
import { useSettings } from '../../platform/settings';
import { changeAssistant } from './assistant-prefs';
import { HUMOR_LINES } from './match';

const MODES = {
  none: ['Только по делу', 'Ответы без шуток'],
  soft: ['Тёплый', 'Немного доброго космического юмора'],
  playful: ['Озорной', 'Подмигнуть, пошутить и помочь'],
  dark: ['Чёрный', 'Мрачные шутки про технику – только по вашему выбору'],
} satisfies Record<(typeof ASSISTANT_HUMORS)[number], [string, string]>;

export function CharacterTab() {
  const humor = useSettings((settings) => settings.orv.humor);
  return (
    <>
      <fieldset className="assistant-choices">
        <legend>Характер</legend>
        {ASSISTANT_HUMORS.map((id) => (
          <Button
            key={id}
            aria-pressed={id === humor}
            onClick={() => changeAssistant({ humor: id })}
          >
            <span>
              <b>{MODES[id][0]}</b>
              <small>{MODES[id][1]}</small>
            </span>
          </Button>
        ))}
      </fieldset>
      <p>
        <i>{HUMOR_LINES[humor][0] ?? 'Понял. Коротко, ясно и по делу.'}</i>
      </p>
    </>
  );
}
