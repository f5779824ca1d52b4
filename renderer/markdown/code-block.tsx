import { Check, Copy } from 'lucide-react';
import { IconButton, keyboardScroller, TooltipProvider } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useCopyToClipboard } from './use-copy.ts';

type CodeBlockProps = { language: string; code: string };

export function CodeBlock({ language, code }: CodeBlockProps) {
  const t = useT();
  const { isCopied, copyToClipboard } = useCopyToClipboard();
  return (
    <div className="code-block" dir="ltr">
      <div className="code-header">
        <span>{language.toLowerCase()}</span>
        <TooltipProvider delayDuration={0}>
          <IconButton
            label={t('common.copyCode')}
            size="icon-sm"
            onClick={() => isCopied || copyToClipboard(code)}
          >
            {isCopied ? <Check /> : <Copy />}
          </IconButton>
        </TooltipProvider>
      </div>
      <pre ref={keyboardScroller}>
        <code>{code}</code>
      </pre>
    </div>
  );
}
