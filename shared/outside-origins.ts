// Where people sign in to the outside services that they connect, and where those answer our agents.
export const FIGMA = 'https://www.figma.com';
export const FIGMA_TOOLS = 'https://mcp.figma.com/mcp';
export const GOOGLE_ACCOUNTS = 'https://accounts.google.com';
export const CONTENTSQUARE = 'https://app.contentsquare.com';
export const CONTENTSQUARE_TOOLS = 'https://mcp.contentsquare.com/mcp';
