import { useEffect, useRef, useState } from 'react';

const SHOWN_FOR = 3000;

/** Copies a text, and tells for a moment that it was copied. A refusal of the clipboard changes nothing. */
export function useCopyToClipboard() {
  const [isCopied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return {
    isCopied,
    async copyToClipboard(text: string) {
      if (!text || !navigator.clipboard) return;
      try {
        await navigator.clipboard.writeText(text);
      } catch {
        return;
      }
      setCopied(true);
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setCopied(false), SHOWN_FOR);
    },
  };
}
