import { isValidElement, memo, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { markdownBlocks } from './blocks.ts';
import { CodeBlock } from './code-block.tsx';

export { useCopyToClipboard } from './use-copy.ts';

/** So many pieces are laid out and painted together; those far out of view are not at all. */
const PART = 20;

type MarkdownTextProps = {
  text: string;
  /** How this text shows some of its parts; the same record at every rendering. */
  components?: Components;
};

/** Markdown as GitHub writes it. Of a text that is still being written only the end is drawn anew. */
export const MarkdownText = memo(({ text, components = defaultComponents }: MarkdownTextProps) => {
  const blocks = markdownBlocks(text).map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text are only added at its end
    <Block key={index} text={block} components={components} />
  ));
  return (
    <div className="markdown">
      {Array.from({ length: Math.ceil(blocks.length / PART) }, (_, part) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above
        <div key={part} className="markdown-part">
          {blocks.slice(part * PART, (part + 1) * PART)}
        </div>
      ))}
    </div>
  );
});

const Block = memo(({ text, components }: Required<MarkdownTextProps>) => (
  <Markdown remarkPlugins={plugins} components={components}>
    {text}
  </Markdown>
));

const plugins = [remarkGfm];

export const defaultComponents: Components = {
  // The desktop shell opens a new window's address in the person's browser.
  a: ({ node: _, ...props }) => <a {...props} target="_blank" rel="noopener noreferrer" />,
  table: ({ node: _, ...props }) => (
    <div className="overflow-x-auto">
      <table {...props} />
    </div>
  ),
  pre: ({ children }) => {
    const { className = '', children: code } = codeProps(children);
    return (
      <CodeBlock
        language={/language-(\S+)/.exec(className)?.[1] ?? ''}
        code={String(code ?? '').replace(/\n$/, '')}
      />
    );
  },
};

const codeProps = (children: ReactNode) =>
  isValidElement<{ className?: string; children?: ReactNode }>(children) ? children.props : {};
