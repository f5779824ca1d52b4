import { config } from 'zod';

// Schemas try to compile themselves as they are made, which the page's content policy refuses and
// reports. So this module is imported before every one that has a schema.
config({ jitless: true });
