import { isValidElement, memo, type ReactNode, useMemo } from 'react';
import Markdown, { type Components, type ExtraProps, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { keyboardScroller } from '../kit/index.ts';
import { t, useLocale } from '../language/index.ts';
import { markdownBlocks } from './blocks.ts';
import { CodeBlock } from './code-block.tsx';
import { FootnoteLink, isFootnoteLink } from './footnote-link.tsx';
import { ListItem, TaskBox } from './list-item.tsx';
import { hasTooManyLines, readable } from './readable.ts';
import { WebLink } from './web-link.tsx';

export { FootnoteLink, isFootnoteLink } from './footnote-link.tsx';
export { LinkTarget } from './link-target.tsx';
export { WebLink } from './web-link.tsx';

/** So many pieces are laid out and painted together; those far out of view are not at all. */
const PART = 20;
/** Where letters stand closer to their neighbours, each line of such a word is laid out with all that follow it. */
const LONG_WORD = 5000;

type MarkdownTextProps = {
  text: string;
  /** How this text shows some of its parts; the same record at every rendering. */
  components?: Components;
  /** HTML that stands in the text is left out; else it shows as text. */
  skipHtml?: boolean;
};

/** Markdown as GitHub writes it. Of a text that is still being written only the end is drawn anew. */
export const MarkdownText = memo((props: MarkdownTextProps) => {
  const { text, components = defaultComponents, skipHtml = false } = props;
  const locale = useLocale();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts are those of the language
  const footnotes = useMemo(
    () => ({
      footnoteLabel: t('common.footnotes'),
      footnoteBackLabel: (index: number) => t('common.footnoteBack', { number: index + 1 }),
    }),
    [locale],
  );
  const texts = markdownBlocks(text);
  const blocks = texts.map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text are only added at its end
    <Block key={index} text={block} {...{ components, skipHtml, footnotes }} />
  ));
  const isLong = ({ length }: string) => length > LONG_WORD;
  // A reply grows many times a second, and few pieces are as long as such a word.
  const hasLongWord = texts.some((block) => isLong(block) && block.split(/\s/).some(isLong));
  return (
    <div className="markdown" dir="auto" style={hasLongWord ? { fontKerning: 'none' } : undefined}>
      {Array.from({ length: Math.ceil(blocks.length / PART) }, (_, part) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above
        <div key={part} className="markdown-part">
          {blocks.slice(part * PART, (part + 1) * PART)}
        </div>
      ))}
    </div>
  );
});

type BlockProps = Required<MarkdownTextProps> & { footnotes: Options['remarkRehypeOptions'] };

const Block = memo(({ text, footnotes, ...options }: BlockProps) => {
  // What can't be laid out, or not within a moment, is read as it was written.
  const asWritten = <p className="whitespace-pre-wrap">{text}</p>;
  if (hasTooManyLines(text)) return asWritten;
  try {
    return Markdown({
      children: text,
      remarkPlugins: plugins,
      remarkRehypeOptions: footnotes,
      ...options,
    });
  } catch {
    return asWritten;
  }
});

const plugins = [remarkGfm, readable];

/** So many characters stand on one line of a table: a number, a date, a name. */
const SHORT_CELL = 20;

type Node = NonNullable<ExtraProps['node']>;
const textOf = (node: Node | Node['children'][number]): string =>
  'children' in node ? node.children.map(textOf).join('') : 'value' in node ? node.value : '';

export const defaultComponents: Components = {
  a: ({ node: _, ...props }) =>
    isFootnoteLink(props) ? <FootnoteLink {...props} /> : <WebLink {...props} />,
  li: ({ node: _, ...props }) => <ListItem {...props} />,
  input: ({ node: _, ...props }) => <TaskBox {...props} />,
  table: ({ node: _, ...props }) => (
    <div ref={keyboardScroller} className="wide-table">
      <table {...props} />
    </div>
  ),
  td: ({ node, ...props }) => (
    <td {...props} data-short={(node && textOf(node).length <= SHORT_CELL) || undefined} />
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
