import type { BareJid } from '../../common/jid';
import { countOf } from '../../common/text';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { stageFiles } from '../composer/stage-files';
import type { AttachMode } from '../composer/staged';

interface SendModeDialogProps {
  chat: BareJid;
  files: readonly File[];
  onClose: () => void;
}

/** Asks how pictures and films that were dropped on a chat are to be sent. */
export function SendModeDialog({ chat, files, onClose }: SendModeDialogProps) {
  const [first] = files;
  const { length } = files;
  const name = length === 1 ? first?.name : countOf(length, 'файл', 'файла', 'файлов');
  function choose(mode: AttachMode): void {
    onClose();
    stageFiles(chat, files, mode);
  }
  return (
    <ModalCard label="Как отправить файлы" className="send-mode" onClose={onClose}>
      <h2>Отправить как</h2>
      <p title={name}>{name}</p>
      <div className="modal-actions">
        <Button onClick={onClose}>Отмена</Button>
        <Button onClick={() => choose('file')}>Без сжатия</Button>
        <Button kind="primary" data-first-focus onClick={() => choose('auto')}>
          Сжать
        </Button>
      </div>
    </ModalCard>
  );
}
