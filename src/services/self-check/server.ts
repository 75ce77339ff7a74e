import { useSession } from '../../chats/store';
import { errorText } from '../../platform/failure';
import { isMissingWayIn, missingParts } from '../../session/server-parts';
import type { SelfCheckItem } from './report';

/** One line for each thing that the server lacks, in the words that people read where they miss it. */
export async function checkServer(): Promise<SelfCheckItem[]> {
  const name = 'Сервер';
  const { conn, error } = useSession.getState();
  if (conn !== 'online') {
    return error && isMissingWayIn(error)
      ? [{ name, level: 'bad', detail: error }]
      : [{ name, level: 'skip', detail: 'спросим, когда будет связь' }];
  }
  const missing = await missingParts();
  if (missing.length === 0) return [{ name, level: 'ok', detail: 'умеет всё, что нужно' }];
  return missing.map((failure) => ({ name, level: 'warn', detail: errorText(failure) }));
}
