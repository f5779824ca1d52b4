import { lstatSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { atomicFile, readRecord, standingAt } from '../../base/files/index.ts';
import { type WorkRecord, workRecord } from './record.ts';

const MOST_BYTES = 65_536;
/** Whatever else the app does goes on between so many files. */
const AT_ONCE = 100;
const RECORD_FILE = /^([0-9a-f]{64})\.json$/;

export interface RecordsOptions {
  /** A private folder, which others may use for folders of their own. */
  folder: string;
  deviceId: () => Promise<string>;
  /** Whether the system's files say by their mode who may read them. */
  hasFileModes: boolean;
}

/** The records in their private folder. What is wrong with it is told, and never mended. */
export class WorkRecords {
  private readonly options: RecordsOptions;
  /** Which record owns a conversation, by workspace and chat. Read from the folder once. */
  private owners: Promise<Map<string, Owner>> | undefined;

  constructor(options: RecordsOptions) {
    this.options = options;
  }

  async load(key: string): Promise<WorkRecord | undefined> {
    await this.checkFolder();
    return this.read(key, await this.options.deviceId());
  }

  async save(record: WorkRecord): Promise<WorkRecord> {
    const checked = workRecord.parse(record);
    await this.checkFolder();
    await atomicFile(this.fileOf(checked.key), JSON.stringify(checked));
    if (this.owners) own(await this.owners, checked);
    return checked;
  }

  /** The latest record that names this conversation, whoever's it is. */
  async ownerOf(orgId: string, chatId: string): Promise<WorkRecord | undefined> {
    this.owners ??= this.readOwners();
    // A folder that couldn't be read is read again by the next question.
    this.owners.catch(() => {
      this.owners = undefined;
    });
    const owner = (await this.owners).get(conversationOf(orgId, chatId));
    const record = owner && (await this.load(owner.key).catch(() => undefined));
    return record?.orgId === orgId && record.chatId === chatId ? record : undefined;
  }

  /** Read without waiting for each file, which would take many times as long; the first reply waits for this. */
  private async readOwners() {
    await this.checkFolder();
    const names = await readdir(this.options.folder);
    const deviceId = await this.options.deviceId();
    const owners = new Map<string, Owner>();
    for (const [index, name] of names.entries()) {
      const key = RECORD_FILE.exec(name)?.[1];
      if (key) own(owners, this.readable(key, deviceId));
      if (index % AT_ONCE === 0) await setImmediate();
    }
    return owners;
  }

  private readable(key: string, deviceId: string): WorkRecord | undefined {
    try {
      return this.read(key, deviceId);
    } catch {
      return undefined;
    }
  }

  private read(key: string, deviceId: string): WorkRecord | undefined {
    const path = this.fileOf(key);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return undefined;
    if (!found.isFile() || found.nlink !== 1 || found.size > MOST_BYTES)
      throw new Error('The saved process record needs attention.');
    const record = readRecord(workRecord, path);
    if (record.key !== key || record.deviceId !== deviceId)
      throw new Error('The saved process record belongs to another device.');
    return record;
  }

  private readonly fileOf = (key: string) => join(this.options.folder, `${key}.json`);

  private async checkFolder() {
    const { folder, hasFileModes } = this.options;
    if (!(await standingAt(folder))) await mkdir(folder, { recursive: true, mode: 0o700 });
    const found = await standingAt(folder);
    if (!found?.isDirectory() || (hasFileModes && found.mode & 0o077))
      throw new Error('The private process directory needs attention.');
  }
}

interface Owner {
  key: string;
  at: number;
}

const conversationOf = (orgId: string, chatId: string) => `${orgId}:${chatId}`;

function own(owners: Map<string, Owner>, record: WorkRecord | undefined) {
  if (!record?.chatId) return;
  const { key, orgId, chatId, requestedAt } = record;
  const conversation = conversationOf(orgId, chatId);
  const at = Date.parse(requestedAt);
  const known = owners.get(conversation);
  if (!known || known.key === key || at > known.at) owners.set(conversation, { key, at });
}
