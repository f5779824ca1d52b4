// Loaded into the cloud service, ends it as a power cut does while it saves to a repository: before the
// POWER_CUT_AT-th step of its writing, with every file and name gone that was not synced until then. What the
// database has written stays, which is the harder case for whatever it names.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname } from 'node:path';

const cutAt = Number(process.env.POWER_CUT_AT);
const { fsyncSync, linkSync, renameSync, statSync, truncateSync, writeSync } = fs;
const { open, writeFile } = fs.promises;
const isOfRepository = (file) => file.includes('.git/');

/** What the disk does not have yet, by the number of the file or folder that would have to be synced. */
let unsynced = [];
let step = 0;

function beforeStep(begins = false) {
  if (step || begins) step++;
  if (step < cutAt) return;
  for (const { undo } of unsynced.reverse()) undo();
  process.kill(process.pid, 'SIGKILL');
}

fs.promises.writeFile = async (file, content, options) => {
  beforeStep(isOfRepository(file));
  await writeFile(file, content, options);
  if (!options?.flush) unsynced.push({ ino: statSync(file).ino, undo: () => truncateSync(file) });
};
fs.renameSync = (from, to) => {
  beforeStep();
  if (!isOfRepository(to)) return renameSync(from, to);
  const former = fs.existsSync(to) && `${from}-former`;
  if (former) linkSync(to, former);
  renameSync(from, to);
  unsynced.push({
    ino: statSync(dirname(to)).ino,
    undo() {
      renameSync(to, from);
      if (former) renameSync(former, to);
    },
  });
};
fs.promises.open = async (...place) => {
  const handle = await open(...place);
  const sync = handle.sync.bind(handle);
  // No step of its own: in how many folders the objects lie is left to chance.
  handle.sync = async () => {
    await sync();
    const { ino } = await handle.stat();
    unsynced = unsynced.filter((change) => change.ino !== ino);
  };
  return handle;
};
// The embedded database keeps its files open.
fs.writeSync = (...write) => {
  beforeStep();
  return writeSync(...write);
};
fs.fsyncSync = (file) => {
  beforeStep();
  fsyncSync(file);
};
syncBuiltinESMExports();
