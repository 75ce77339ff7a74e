import { useEffect, useState } from 'react';
import { Button } from './Button';
import { copyText } from './clipboard';

const COPIED_MS = 1800;

interface CopyButtonProps {
  kind?: 'primary';
  name: string;
  /** What it says instead for a moment, once it has copied. */
  doneName: string;
  getText: () => string;
}

/** Puts a text on the clipboard. */
export function CopyButton({ kind, name, doneName, getText }: CopyButtonProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <Button
      kind={kind}
      icon="copy"
      onClick={async () => setCopied(await copyText(getText(), doneName))}
    >
      {isCopied ? doneName : name}
    </Button>
  );
}
