import { create } from 'zustand';

/** How far the uploads that run are, in whole percents by message id. */
export const useUploads = create<{ percent: Readonly<Record<string, number>> }>()(() => ({
  percent: {},
}));
