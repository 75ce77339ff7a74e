import { type ReactNode, useEffect, useRef } from 'react';

/** A step's buttons. The one that led here is gone, and the focus must not leave the dialog with it. */
export function StepActions({ children }: { children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => ref.current?.querySelector('button')?.focus(), []);
  return (
    <div ref={ref} className="modal-actions">
      {children}
    </div>
  );
}
