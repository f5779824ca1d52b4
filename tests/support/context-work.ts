import { createCloudCall } from '../../main/cloud/call/index.ts';
import {
  saveContextRepository,
  syncContextRepository,
} from '../../main/repositories/context/index.ts';

// Syncs or saves a working copy as a program of its own, so that a test can kill it in the middle.
const [work, copy = '', endpoint = '', apiOrigin = '', cookie = ''] = process.argv.slice(2);
const api = createCloudCall({
  apiOrigin,
  cookie: () => cookie,
  startBrowserBridge: async () => ({ ready: false }),
});
if (work === 'save') await saveContextRepository(copy, endpoint, api, []);
else await syncContextRepository(copy, endpoint, api);
// On a busy computer the kill may come only now.
setInterval(() => {}, 1000);
