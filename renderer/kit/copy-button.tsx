import { Check, Copy } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from './button.tsx';

const SHOWN_FOR = 3000;

/** Copies a text, and tells for a moment that it was copied. A refusal of the clipboard changes nothing. */
export function CopyButton({ label, text }: { label: string; text: string }) {
  const [isCopied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  async function copy() {
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      return;
    }
    setCopied(true);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), SHOWN_FOR);
  }
  return (
    <IconButton label={label} size="icon-sm" onClick={copy}>
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  );
}
