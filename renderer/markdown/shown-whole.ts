import type { Options } from 'react-markdown';

/** In a narrow window, too, so many columns stand side by side, and lists or quotes within each other. */
const MOST_SIDE_BY_SIDE = 10;

interface Node {
  type: string;
  children?: Node[];
  value?: string;
  lang?: string | null;
  url?: string;
  checked?: boolean | null;
  align?: unknown[] | null;
  position?: { start: { offset?: number } };
}

/**
 * Says behind the words of a link where it leads, and refuses Markdown that keeps other words to itself or beyond the edge,
 * so that these are read as they were written: whoever approves an order has to see all that an agent gets.
 */
export const shownWhole: NonNullable<Options['remarkPlugins']>[number] = () => (tree, file) => {
  const written = String(file);

  /** What is shown of it, in the order in which it was written. */
  function shownOf(node: Node, depth = 0): string {
    const { type, children = [], value = '', lang, url, checked, align } = node;
    const columns = align?.length ?? 0;
    const isCut = type === 'table' && children.some((row) => (row.children?.length ?? 0) > columns);
    if (isCut || Math.max(columns, depth) > MOST_SIDE_BY_SIDE) return '';
    // Its words stand elsewhere, or nowhere.
    if (type === 'footnoteDefinition') return '';
    const isInset = type === 'listItem' || type === 'blockquote';
    const words = children.map((child) => shownOf(child, depth + Number(isInset))).join('');
    if (type === 'link' && written[node.position?.start.offset ?? 0] === '[') {
      if (words !== url) children.push({ type: 'text', value: ` (${url})` });
      return words + url;
    }
    return [checked ? 'x' : '', lang, value, words].join('');
  }

  if (lettersOf(shownOf(tree as Node)) !== lettersOf(written))
    throw new Error('Some of this text would not be seen.');
};

const lettersOf = (text: string) => text.replace(/\P{L}/gu, '').toLowerCase();
