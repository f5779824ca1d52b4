import type { Options } from 'react-markdown';

/** An address or a name in so many characters orders nothing. */
const SHORT = 200;

interface Node {
  type: string;
  children?: Node[];
  identifier?: string;
  url?: string;
  title?: string | null;
  alt?: string | null;
  meta?: string | null;
  align?: unknown[] | null;
}

/**
 * Refuses Markdown that keeps some of its words to itself, so that these are read as they were written: whoever approves an
 * order has to see all that an agent gets.
 */
export const shownWhole: NonNullable<Options['remarkPlugins']>[number] = () => (tree: Node) => {
  const all = withAllBelow(tree);
  const named = new Set(
    all.flatMap(({ type, identifier }) => (type.endsWith('Reference') ? identifier : [])),
  );
  const isHidden = ({ type, identifier, url = '', title, alt, meta }: Node) =>
    Boolean(title || meta) ||
    url.length > SHORT ||
    (alt?.length ?? 0) > SHORT ||
    (type.toLowerCase().endsWith('definition') && !named.has(identifier));
  const isCut = ({ type, align, children = [] }: Node) =>
    type === 'table' &&
    children.some((row) => (row.children?.length ?? 0) > (align?.length ?? Infinity));
  if (all.some((node) => isHidden(node) || isCut(node)))
    throw new Error('Some of this text would not be seen.');
};

const withAllBelow = (node: Node): Node[] => [node, ...(node.children ?? []).flatMap(withAllBelow)];
