import type { ReactNode } from 'react';
import './Waves.css';

interface WavesProps {
  /** They rest: nobody is being reached any more. */
  isOver?: boolean;
  children: ReactNode;
}

/** Around somebody who isn't reached yet. */
export function Waves({ isOver, children }: WavesProps) {
  return <span className={isOver ? 'link-waves over' : 'link-waves'}>{children}</span>;
}
