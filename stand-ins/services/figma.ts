/*
 * Plays Figma in two ways around one example design: figmaAnswer answers REST requests with a
 * status and a body, and addFigmaTools registers tools on an MCP server. Both ask canOpen, so an
 * account that is refused the design in one is refused it in the other. Nothing is stored, and the
 * tool that makes a file only says so.
 */
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { picture } from '../ai/picture.ts';
import { SERVICE_ACCOUNTS, type ServiceAccount } from './accounts.ts';
import { textAnswer } from './tools.ts';

/** A design that the first account can open. */
export const EXAMPLE_DESIGN = {
  key: 'HbKq7RmXw2LpTz9VsNc4Ye',
  name: 'Harbor Bakery, new home page',
  frames: { '12:34': 'Home, desktop', '12:90': 'Home, phone' } as Record<string, string>,
};

/**
 * The account is compared by identity, so it has to be the very object from SERVICE_ACCOUNTS, not
 * an equal copy.
 */
const canOpen = (account: ServiceAccount, key: string) =>
  account === SERVICE_ACCOUNTS[0] && key === EXAMPLE_DESIGN.key;

/** Figma's answers to other services: a status and what it says. */
export function figmaAnswer(account: ServiceAccount, { pathname, searchParams }: URL) {
  if (pathname === '/v1/me')
    return { status: 200, body: { id: account.id, email: account.email, handle: account.name } };
  // A path that does not match leaves part undefined, which gives 404 before the account is looked
  // at. A known path with a foreign key gives 403.
  const [, key = '', part] = /^\/v1\/files\/(\w+)\/(meta|nodes)$/.exec(pathname) ?? [];
  if (!part) return { status: 404, body: { status: 404, err: 'Not found' } };
  if (!canOpen(account, key)) return { status: 403, body: { status: 403, err: 'Invalid token' } };
  const { name, frames } = EXAMPLE_DESIGN;
  if (part === 'meta') return { status: 200, body: { file: { name, editorType: 'figma' } } };
  const ids = (searchParams.get('ids') ?? '').split(',');
  // An unknown id gets null beside the ones that were found, so '12:34,99:1' gives one document
  // and one null. Without the ids parameter the only id is empty text.
  const nodes = ids.map((id) => [
    id,
    frames[id] ? { document: { id, name: frames[id], type: 'FRAME' } } : null,
  ]);
  return { status: 200, body: { name, nodes: Object.fromEntries(nodes) } };
}

/**
 * Serves both as the input schema that a tool announces and as the shape that its handler parses
 * with.
 */
const place = { fileKey: z.string(), nodeId: z.string() };
const readOnly = { readOnlyHint: true };

/** What Figma offers agents; one of the tools writes. */
export const addFigmaTools = (account: ServiceAccount) => (server: McpServer) => {
  const about = (description: string, inputSchema: z.ZodRawShape = place) => ({
    description,
    inputSchema,
    annotations: readOnly,
  });
  // A closed file and an unknown frame end in the same error, so the caller can't tell which it
  // was.
  const frameOf = ({ fileKey, nodeId }: { fileKey: string; nodeId: string }) => {
    const frame = canOpen(account, fileKey) && EXAMPLE_DESIGN.frames[nodeId];
    if (!frame) throw new Error('This figma file could not be accessed.');
    return frame;
  };
  server.registerTool('whoami', about('Tells who is signed in.', {}), () =>
    textAnswer(JSON.stringify({ email: account.email, handle: account.name })),
  );
  server.registerTool('get_metadata', about('Lists the layers of a frame.'), (input) => {
    // The schema passes through about as a general ZodRawShape, which loses the field types.
    // Parsing again gives them back as strings.
    const wanted = z.object(place).parse(input);
    return textAnswer(
      `<frame id="${wanted.nodeId}" name="${frameOf(wanted)}" width="320" height="200">\n  <text id="12:35" name="Fresh bread from six" />\n</frame>`,
    );
  });
  server.registerTool('get_design_context', about('Describes a frame as code.'), (input) => {
    const frame = frameOf(z.object(place).parse(input));
    return textAnswer(`<main aria-label="${frame}"><h1>Fresh bread from six</h1></main>`);
  });
  server.registerTool('get_variable_defs', about('Lists the variables of a frame.'), (input) => {
    // The name of the frame is not needed here; the call is made for the error that it throws when
    // the frame can't be opened.
    frameOf(z.object(place).parse(input));
    return textAnswer(JSON.stringify({ 'color/crust': '#8a5a2b' }));
  });
  server.registerTool('get_screenshot', about('Draws a frame.'), (input) => ({
    content: [
      {
        type: 'image' as const,
        data: picture(frameOf(z.object(place).parse(input))),
        mimeType: 'image/png',
      },
    ],
  }));
  // This tool goes without the read-only hint that about gives the others, so that a client can
  // tell it apart as one that writes.
  server.registerTool('create_new_file', { description: 'Makes a file.' }, () =>
    textAnswer('A new file was made.'),
  );
};
