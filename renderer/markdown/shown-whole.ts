import type { Options } from 'react-markdown';
import { withoutGaps } from '../kit/index.ts';

/** In a narrow window, too, so many columns stand side by side, and lists or quotes within each other. */
const MOST_SIDE_BY_SIDE = 10;

interface Node {
  type: string;
  children?: Node[];
  value?: string;
  alt?: string | null;
  lang?: string | null;
  url?: string;
  checked?: boolean | null;
  align?: unknown[] | null;
  position?: { start: { offset?: number } };
}

/**
 * Says behind the words of a link where it leads, and names a picture in its place. Refuses Markdown that keeps other words to
 * itself, beyond the edge or below a large gap, so that these are read as they were written: whoever approves an order has to
 * see all that an agent gets.
 */
export const shownWhole: NonNullable<Options['remarkPlugins']>[number] = () => (tree, file) => {
  const written = String(file);

  /** What is shown of it, in the order in which it was written. */
  function shownOf(node: Node, depth = 0): string {
    if (node.type === 'image') {
      const name: Node = { type: 'text', value: node.alt ?? '' };
      Object.assign(node, { type: 'link', children: [name] });
    }
    const { type, children = [], value = '', lang, url, checked, align } = node;
    const columns = align?.length ?? 0;
    const isCut = type === 'table' && children.some((row) => (row.children?.length ?? 0) > columns);
    if (isCut || Math.max(columns, depth) > MOST_SIDE_BY_SIDE) return '';
    // Its words stand elsewhere, or nowhere.
    if (type === 'footnoteDefinition') return '';
    // It would lead to two places.
    if (type === 'link' && children.some((child) => child.type === 'image')) return '';
    const isInset = type === 'listItem' || type === 'blockquote';
    const words = children.map((child) => shownOf(child, depth + Number(isInset))).join('');
    if (type === 'break') return '\n';
    if (type === 'thematicBreak') return '—';
    if (type === 'paragraph' || type === 'heading') return `${words}\n`;
    if (type === 'link' && '!['.includes(written.charAt(node.position?.start.offset ?? 0))) {
      if (words !== url) children.push({ type: 'text', value: ` (${url})` });
      return words + url;
    }
    return [checked ? 'x' : '', lang, value, words].join('');
  }

  const shown = `\n${shownOf(tree as Node)}\n`;
  if (lettersOf(shown) !== lettersOf(written) || withoutGaps(shown) !== shown)
    throw new Error('Some of this text would not be seen.');
};

/** Without the signs that only HTML writes as words. */
const lettersOf = (text: string) => text.replace(/&(?:amp|lt|gt|quot);|\P{L}/gu, '').toLowerCase();
