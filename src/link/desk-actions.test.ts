import { expect, it } from 'vitest';
import { sendDeskFiles } from './desk-actions';
import { NO_DESK, useDeskState } from './state';

it('sends no more files at once than the other side takes', async () => {
  const said = () => useDeskState.getState().news?.text;
  const photo = new File(['a'], 'a.jpg');
  await sendDeskFiles(new Array(100).fill(photo));
  expect(said()).toBe('Канал ещё не открыт');
  await sendDeskFiles(new Array(101).fill(photo));
  expect(said()).toContain('за раз можно 100');
  useDeskState.setState(NO_DESK);
});
