/*
 * Renders a Markdown document so that links to other files of its repository open in place. The
 * components are one fixed object outside the render, so the document's path and opener reach the
 * link component through a React context instead of props.
 */
import { type ComponentProps, createContext, useContext, useMemo } from 'react';
import type { ExtraProps } from 'react-markdown';
import {
  defaultComponents,
  FootnoteLink,
  isFootnoteLink,
  MarkdownText,
  WebLink,
} from '../markdown/index.tsx';
import { contextLink } from './context-link.ts';

type ContextMarkdownProps = {
  content: string;
  path: string;
  /** Opens another file of the repository; without it such links are text. */
  onOpen?: ((path: string) => void) | undefined;
};

/** A document of a repository. Its pictures are named and never fetched. */
export function ContextMarkdown({ content, path, onOpen }: ContextMarkdownProps) {
  // A new object on each render would make every link that reads the context render again.
  const shown = useMemo(() => ({ path, onOpen }), [path, onOpen]);
  return (
    <Shown value={shown}>
      <MarkdownText text={content} components={components} skipHtml />
    </Shown>
  );
}

const Shown = createContext<Omit<ContextMarkdownProps, 'content'>>({ path: '' });

function Link({ node: _, ...props }: ComponentProps<'a'> & ExtraProps) {
  const { path, onOpen } = useContext(Shown);
  const { href = '', children } = props;
  if (isFootnoteLink(props)) return <FootnoteLink {...props} />;
  // In docs/a.md the link b.md#part gives docs/b.md. Without onOpen, or where contextLink gives
  // null, WebLink takes it.
  const target = onOpen && contextLink(path, href);
  if (target)
    return (
      <button type="button" className="document-link" onClick={() => onOpen(target)}>
        {children}
      </button>
    );
  return <WebLink {...props} />;
}

const Picture = ({ alt }: ComponentProps<'img'>) => (alt ? `[Image: ${alt}]` : '[Image]');

const components = { ...defaultComponents, a: Link, img: Picture };
