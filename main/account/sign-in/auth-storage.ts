import { readFileSync, rmSync } from 'node:fs';
import { z } from 'zod';
import { atomicFileSync } from '../../base/files/index.ts';

export type AuthStorage = ReturnType<typeof createAuthStorage>;

/**
 * What the sign-in client keeps between its calls, and between two starts when there is a file. Writes
 * are synchronous, so that two of them never interleave; an empty storage leaves no file behind.
 */
export function createAuthStorage(file?: string) {
  const items = new Map(file ? readItems(file) : []);
  /** Names of what ends with this process. */
  const unsaved = new Set<string>();
  let isLeaving = false;

  function save() {
    if (!file) return;
    const saved = [...items].filter(([name]) => !unsaved.has(name));
    if (saved.length && !isLeaving)
      return atomicFileSync(file, JSON.stringify(Object.fromEntries(saved)));
    try {
      rmSync(file, { force: true });
    } catch (error) {
      // In a folder that stands in its place lies nobody's sign-in.
      if (readItems(file).length) throw error;
    }
  }

  return {
    getItem: (name: string) => items.get(name) ?? null,
    /** Null or undefined removes the name. */
    setItem(name: string, value: string | null | undefined) {
      unsaved.delete(name);
      if (value === null || value === undefined) items.delete(name);
      else items.set(name, value);
      save();
    },
    /** Keeps a value out of the file, and what stood there under its name goes where the disk lets it. */
    setUnsaved(name: string, value: string) {
      unsaved.add(name);
      items.set(name, value);
      try {
        save();
      } catch {}
    },
    /** Takes everything off the disk; memory keeps it until `clear`, for what still has to end with it. */
    leaveDisk() {
      isLeaving = true;
      save();
    },
    clear() {
      items.clear();
      isLeaving = false;
      save();
    },
  };
}

/** A file that cannot be used counts as signed out; it never stops the start. */
function readItems(file: string): [string, string][] {
  try {
    const record = z.record(z.string(), z.string()).parse(JSON.parse(readFileSync(file, 'utf8')));
    return Object.entries(record);
  } catch {
    return [];
  }
}
