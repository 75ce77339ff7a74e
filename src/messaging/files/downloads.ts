import { create } from 'zustand';
import { withoutKey } from '../../common/record';

/** How far the files are that are being fetched, in whole percents by link. */
export const useDownloads = create<{ percent: Readonly<Record<string, number>> }>()(() => ({
  percent: {},
}));

/** Follows one download; a server may keep the size to itself. */
export function followDownload(link: string) {
  return {
    onProgress(received: number, total?: number): void {
      const percent = total ? Math.floor((received / total) * 100) : undefined;
      const shown = useDownloads.getState().percent;
      if (percent === undefined || shown[link] === percent) return;
      useDownloads.setState({ percent: { ...shown, [link]: percent } });
    },
    end: () => useDownloads.setState(({ percent }) => ({ percent: withoutKey(percent, link) })),
  };
}
