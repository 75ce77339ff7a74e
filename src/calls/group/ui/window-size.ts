import { create } from 'zustand';
import { useCallView } from '../../ui/call-view';

/** Whether the window is only a bar. Beside a call between two it is one until the user wants more. */
const useSizes = create(() => ({ isSmall: false, isSmallBesideCall: true }));

export function useIsSmall(): boolean {
  const isBesideCall = useCallView(({ session }) => session !== null);
  return useSizes((sizes) => (isBesideCall ? sizes.isSmallBesideCall : sizes.isSmall));
}

export function setSmall(isSmall: boolean): void {
  const isBesideCall = useCallView.getState().session !== null;
  useSizes.setState(isBesideCall ? { isSmallBesideCall: isSmall } : { isSmall });
}
