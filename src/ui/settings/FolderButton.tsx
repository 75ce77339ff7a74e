import { Button } from '../../kit/Button';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';

/** Shows a folder in the system's file manager, and says so when nothing opens it. */
export function FolderButton({ open }: { open: () => Promise<unknown> }) {
  async function press() {
    try {
      await open();
    } catch (error) {
      appLog.error('settings', 'open folder failed', error);
      showToast('Система не открыла папку. Её адрес написан здесь же: найдите её сами.');
    }
  }

  return <Button onClick={press}>Открыть</Button>;
}
