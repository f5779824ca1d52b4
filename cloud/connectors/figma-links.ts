import { FIGMA } from '../../shared/outside-origins.ts';

/** A design file, or one frame of it. */
export interface FigmaLink {
  fileKey: string;
  /** "12:34"; empty for a whole file. */
  nodeId: string;
}

const FILE =
  /https:\/\/(?:www\.)?figma\.com\/(?:design|file)\/([A-Za-z0-9]{1,128})(?![\w-])([^\s<>"'`)\]]*)/g;
const FRAME = /[?&]node-id=(\d{1,20})(?:-|:|%3A)(\d{1,20})(?![\w%-])/i;

/** The designs that a text links to, each once. */
export function figmaLinksIn(text: string): FigmaLink[] {
  const links = new Map<string, FigmaLink>();
  for (const [, fileKey = '', rest = ''] of text.matchAll(FILE)) {
    const [, page, node] = FRAME.exec(rest) ?? [];
    const link = { fileKey, nodeId: page ? `${page}:${node}` : '' };
    links.set(addressOf(link), link);
  }
  return [...links.values()];
}

export const addressOf = ({ fileKey, nodeId }: FigmaLink) =>
  `${FIGMA}/design/${fileKey}${nodeId && `?node-id=${nodeId.replace(':', '-')}`}`;
