/*
 * Draws code left to right, whatever the direction of the text around it, under a header with its
 * language in lower case and a button that copies the very string shown.
 */
import { CopyButton, keyboardScroller, TooltipProvider } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type CodeBlockProps = { language: string; code: string };

export function CodeBlock({ language, code }: CodeBlockProps) {
  const t = useT();
  return (
    <div className="code-block" dir="ltr">
      <div className="code-header">
        <span>{language.toLowerCase()}</span>
        <TooltipProvider delayDuration={0}>
          <CopyButton label={t('common.copyCode')} text={code} />
        </TooltipProvider>
      </div>
      <pre ref={keyboardScroller}>
        <code>{code}</code>
      </pre>
    </div>
  );
}
