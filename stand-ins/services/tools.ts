import type { IncomingMessage, ServerResponse } from 'node:http';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';

/** Answers an agent's request with the tools that `add` gives the server. */
export async function serveTools(
  request: IncomingMessage,
  response: ServerResponse,
  add: (server: McpServer) => void,
) {
  const server = new McpServer({ name: 'outside-service', version: '1.0.0' });
  add(server);
  const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
  response.on('close', () => void server.close());
  await server.connect(transport);
  await transport.handleRequest(request, response);
}

/** Tells a program without access where to get it. */
export function refuseTools({ headers }: IncomingMessage, response: ServerResponse) {
  const place = `https://${headers.host}/.well-known/oauth-protected-resource`;
  response.writeHead(401, { 'WWW-Authenticate': `Bearer resource_metadata="${place}"` });
  response.end();
}

export const textAnswer = (text: string) => ({ content: [{ type: 'text' as const, text }] });
