import { HelpPopover } from '../kit/HelpPopover';
import { useNotes } from './notes-store';

export function SaveProblem() {
  const problem = useNotes((state) => state.problem);
  if (!problem) return null;
  return (
    <p className="notes-problem" role="alert">
      {problem === 'quota' ? 'Не сохранилось – мало места' : 'Не сохранилось'}
      <HelpPopover title="Что делать">
        <p>
          Текст остался на экране. Освободите место: выгрузите заметки или удалите лишнее. Запись
          повторится при следующей правке.
        </p>
      </HelpPopover>
    </p>
  );
}
