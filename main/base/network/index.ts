export { connectionObstacle, createSystemAgent } from './system-agent.ts';
export { createSystemFetch } from './system-fetch.ts';
