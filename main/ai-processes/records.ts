import { mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicFile, standingAt } from '../files/index.ts';
import { type ProcessRecord, processRecord } from './record.ts';

const MOST_BYTES = 65_536;
const RECORD_FILE = /^([0-9a-f]{64})\.json$/;

export interface RecordsOptions {
  /** A private folder, which others may use for folders of their own. */
  folder: string;
  deviceId: () => Promise<string>;
  /** Whether the system's files say by their mode who may read them. */
  hasFileModes: boolean;
}

/** The records in their private folder. What is wrong with it is told, and never mended. */
export class ProcessRecords {
  private readonly options: RecordsOptions;
  /** Which record owns a conversation, by workspace and chat. Read from the folder once. */
  private owners: Promise<Map<string, Owner>> | undefined;

  constructor(options: RecordsOptions) {
    this.options = options;
  }

  async load(key: string): Promise<ProcessRecord | undefined> {
    await this.checkFolder();
    const path = this.fileOf(key);
    const found = await standingAt(path);
    if (!found) return undefined;
    if (!found.isFile() || found.nlink !== 1 || found.size > MOST_BYTES)
      throw new Error('The saved process record needs attention.');
    const record = processRecord.parse(JSON.parse(await readFile(path, 'utf8')));
    if (record.key !== key || record.deviceId !== (await this.options.deviceId()))
      throw new Error('The saved process record belongs to another device.');
    return record;
  }

  async save(record: ProcessRecord): Promise<ProcessRecord> {
    const checked = processRecord.parse(record);
    await this.checkFolder();
    await atomicFile(this.fileOf(checked.key), JSON.stringify(checked));
    if (this.owners) own(await this.owners, checked);
    return checked;
  }

  /** The latest record that names this conversation, whoever's it is. */
  async ownerOf(orgId: string, chatId: string): Promise<ProcessRecord | undefined> {
    this.owners ??= this.readOwners();
    // A folder that couldn't be read is read again by the next question.
    this.owners.catch(() => {
      this.owners = undefined;
    });
    const owner = (await this.owners).get(conversationOf(orgId, chatId));
    const record = owner && (await this.load(owner.key).catch(() => undefined));
    return record?.orgId === orgId && record.chatId === chatId ? record : undefined;
  }

  private async readOwners() {
    await this.checkFolder();
    const owners = new Map<string, Owner>();
    for (const name of await readdir(this.options.folder)) {
      const key = RECORD_FILE.exec(name)?.[1];
      const record = key && (await this.load(key).catch(() => undefined));
      if (record) own(owners, record);
    }
    return owners;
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

function own(owners: Map<string, Owner>, { key, orgId, chatId, requestedAt }: ProcessRecord) {
  if (!chatId) return;
  const conversation = conversationOf(orgId, chatId);
  const at = Date.parse(requestedAt);
  const known = owners.get(conversation);
  if (!known || known.key === key || at > known.at) owners.set(conversation, { key, at });
}
