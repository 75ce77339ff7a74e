import { restoreRecords } from '../platform/restore-records';

// The modules of the application read their records as soon as they are loaded.
await restoreRecords();
await import('./main');
