import type { ComponentProps, ReactNode } from 'react';
import './TextField.css';

type FieldProps<Tag extends 'input' | 'textarea'> = ComponentProps<Tag> & {
  /** Stands above the field. */
  caption?: string;
};

/** Where a form takes a line of text. */
export function TextField({ caption, className = '', ...input }: FieldProps<'input'>) {
  return withCaption(caption, <input className={`text-field ${className}`} {...input} />);
}

/** Where it takes several. */
export function TextArea({ caption, className = '', ...area }: FieldProps<'textarea'>) {
  return withCaption(caption, <textarea className={`text-field ${className}`} {...area} />);
}

function withCaption(caption: string | undefined, field: ReactNode): ReactNode {
  if (!caption) return field;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the field is the control
    <label className="captioned">
      {caption}
      {field}
    </label>
  );
}
