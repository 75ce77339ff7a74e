import { type ReactNode, useId } from 'react';
import './Card.css';

interface CardProps {
  title: string;
  className?: string;
  children: ReactNode;
}

/** One thing that people do together in a cabin. */
export function Card({ title, className = '', children }: CardProps) {
  const titleId = useId();
  return (
    <section className={`rooms-card ${className}`} aria-labelledby={titleId}>
      <h3 id={titleId}>{title}</h3>
      {children}
    </section>
  );
}
