import { createHash } from 'node:crypto';
import { type FileHandle, mkdir, open, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  COPY_CHUNK,
  COPY_PAGE,
  type CopyFile,
  type CopyManifest,
  MOST_COPY_FILES,
  MOST_COPY_FOLDERS,
} from '../../shared/cloud/index.ts';
import { modesOf } from '../../shared/file-modes.ts';
import { ExportFault } from './fault.ts';
import { TOO_MANY, type WebsiteTree } from './website-files.ts';

// An export on the service's disk. The content of all files lies in one, one after another, and each page of the
// inventory in a file of its own, so that no request has to read more than it answers.

/** Where a content begins in its file. */
export interface StoredContent {
  at: number;
  bytes: number;
  sha256: string;
}

type StoredFile = CopyFile & { at: number };

const CONTENT = 'content';
const DATABASE = 'database.sql';
const pageName = (kind: 'files' | 'folders', page: number) => `${kind}-${page}.json`;

/** A website has thousands of small files: they are written so many bytes at a time. */
const WRITTEN_TOGETHER = 1024 * 1024;

/** Writes contents to the end of a new file, one at a time. */
export class ContentFile {
  readonly #file: FileHandle;
  #end = 0;
  #waiting: Buffer[] = [];
  #waitingBytes = 0;

  constructor(file: FileHandle) {
    this.#file = file;
  }

  async add(content: Buffer | AsyncIterable<Buffer>): Promise<StoredContent> {
    const at = this.#end;
    const hash = createHash('sha256');
    const take = (chunk: Buffer) => {
      hash.update(chunk);
      this.#end += chunk.length;
      this.#waiting.push(chunk);
      this.#waitingBytes += chunk.length;
      return this.#waitingBytes < WRITTEN_TOGETHER ? undefined : this.flush();
    };
    if (Buffer.isBuffer(content)) await take(content);
    else for await (const chunk of content) await take(chunk);
    return { at, bytes: this.#end - at, sha256: hash.digest('hex') };
  }

  async flush() {
    const together = Buffer.concat(this.#waiting);
    this.#waiting = [];
    this.#waitingBytes = 0;
    await this.#file.writeFile(together);
  }
}

/** Runs `work` with a new file of the export, which only the service's own account can read. */
export async function withFile<Result>(
  folder: string,
  name: typeof CONTENT | typeof DATABASE,
  work: (file: ContentFile) => Promise<Result>,
): Promise<Result> {
  const file = await open(join(folder, name), 'wx', 0o600);
  try {
    const contents = new ContentFile(file);
    const result = await work(contents);
    await contents.flush();
    return result;
  } finally {
    await file.close();
  }
}

export async function emptyFolder(folder: string) {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true, mode: 0o700 });
}

/** Writes the inventory, and answers what a manifest says of it. */
export async function saveInventory(folder: string, tree: WebsiteTree) {
  const files = [...tree.files].map(([path, { at, bytes, sha256 }]) => ({
    path,
    bytes,
    sha256,
    at,
  }));
  const folders = [...tree.folders];
  if (files.length > MOST_COPY_FILES || folders.length > MOST_COPY_FOLDERS)
    throw new ExportFault(TOO_MANY);
  return {
    files: files.length,
    fileBytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
    pages: await savePages(folder, 'files', files),
    fileDigest: digestOf(files.map(inventoryEntry)),
    directories: folders.length,
    directoryPages: await savePages(folder, 'folders', folders),
    directoryDigest: digestOf(folders),
    modes: {
      files: modesOf(files.map(({ path }) => ({ mode: tree.modes.get(path) }))),
      folders: modesOf(folders.map((path) => ({ mode: tree.modes.get(path) }))),
    },
  };
}

const inventoryEntry = ({ path, bytes, sha256 }: CopyFile): CopyFile => ({ path, bytes, sha256 });

function digestOf(entries: readonly unknown[]): string {
  const hash = createHash('sha256');
  for (const entry of entries) hash.update(`${JSON.stringify(entry)}\n`);
  return hash.digest('hex');
}

async function savePages(folder: string, kind: 'files' | 'folders', entries: readonly unknown[]) {
  const pages = Math.ceil(entries.length / COPY_PAGE);
  for (let page = 0; page < pages; page++) {
    const held = entries.slice(page * COPY_PAGE, (page + 1) * COPY_PAGE);
    await writeFile(join(folder, pageName(kind, page)), JSON.stringify(held), { mode: 0o600 });
  }
  return pages;
}

const readPage = async <Entry>(folder: string, kind: 'files' | 'folders', page: number) =>
  JSON.parse(await readFile(join(folder, pageName(kind, page)), 'utf8')) as Entry[];

export const folderPage = (folder: string, page: number) =>
  readPage<string>(folder, 'folders', page);

export const filePage = async (folder: string, page: number) =>
  (await readPage<StoredFile>(folder, 'files', page)).map(inventoryEntry);

/** The files from a place on that fit into one answer. */
export async function batchOf(folder: string, page: number, index: number) {
  const files = (await readPage<StoredFile>(folder, 'files', page)).slice(index);
  let bytes = 0;
  const tooMany = files.findIndex((file) => {
    bytes += file.bytes;
    return bytes > COPY_CHUNK;
  });
  const held = tooMany === -1 ? files : files.slice(0, tooMany);
  const contents = await read(folder, CONTENT, held);
  return {
    items: contents.map((data, position) => ({
      index: index + position,
      data: data.toString('base64'),
    })),
    next: index + held.length,
  };
}

/** A piece of a large file, or of the database. */
export async function chunkOf(
  folder: string,
  { database }: Pick<CopyManifest, 'database'>,
  wanted: { page: number; index: number; offset: number; database: boolean },
) {
  const { offset } = wanted;
  const file = wanted.database
    ? { at: 0, bytes: database.bytes }
    : (await readPage<StoredFile>(folder, 'files', wanted.page))[wanted.index];
  if (!file || offset >= file.bytes) return;
  const piece = { at: file.at + offset, bytes: Math.min(COPY_CHUNK, file.bytes - offset) };
  const [bytes] = await read(folder, wanted.database ? DATABASE : CONTENT, [piece]);
  return { offset, bytes: bytes?.toString('base64') ?? '', total: file.bytes };
}

async function read(
  folder: string,
  name: string,
  pieces: readonly { at: number; bytes: number }[],
): Promise<Buffer[]> {
  const file = await open(join(folder, name));
  try {
    const contents: Buffer[] = [];
    for (const { at, bytes } of pieces) {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(bytes), 0, bytes, at);
      if (bytesRead !== bytes) throw new Error(`An export has lost a part of its ${name}.`);
      contents.push(buffer);
    }
    return contents;
  } finally {
    await file.close();
  }
}
