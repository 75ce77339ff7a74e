import { useState } from 'react';
import { Button } from '../kit/Button';
import { showToast } from '../kit/toast';
import { savedPlace, saveFile } from '../platform/save-file';
import type { ExportKind } from './export';
import type { Note } from './vault';

/** What stands beside the note. */
export type NotesPanel = 'list' | 'trash' | 'graph';

interface NotesToolsProps {
  notes: readonly Note[];
  trashed: number;
  panel: NotesPanel;
  onPanel: (panel: NotesPanel) => void;
  onNew: () => void;
}

export function NotesTools({ notes, trashed, panel, onPanel, onNew }: NotesToolsProps) {
  const [isExportOpen, setExportOpen] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  async function save(kind: ExportKind): Promise<void> {
    setExportOpen(false);
    try {
      const { exportFile } = await import('./export');
      const { name, file } = exportFile(notes, kind);
      const result = await saveFile(file, name);
      setFailed(!result.ok && !result.canceled);
      const place = result.ok && savedPlace(result);
      if (place) showToast(`Сохранено: ${place}`);
    } catch {
      setFailed(true);
    }
  }

  return (
    <div className="notes-tools">
      <Button kind="primary" icon="edit" onClick={onNew}>
        Новая
      </Button>
      <Button aria-pressed={panel === 'trash'} onClick={() => onPanel('trash')}>
        {trashed > 0 ? `Корзина · ${trashed}` : 'Корзина'}
      </Button>
      <Button
        className="notes-graph-button"
        aria-pressed={panel === 'graph'}
        onClick={() => onPanel('graph')}
      >
        Граф
      </Button>
      <Button
        aria-expanded={isExportOpen}
        disabled={notes.length === 0}
        onClick={() => setExportOpen(!isExportOpen)}
      >
        Выгрузить
      </Button>
      {isExportOpen && (
        <>
          <Button onClick={() => void save('zip')}>Архив .zip</Button>
          <Button onClick={() => void save('md')}>Один .md</Button>
        </>
      )}
      {hasFailed && <p role="alert">Не выгрузилось</p>}
    </div>
  );
}
