export { ServiceMcp } from './service-mcp.ts';
