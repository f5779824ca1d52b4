/*
 * Asks the cloud which skills are enabled for one website and turns each into an index line,
 * provided the local copy proves to be the same skill. The bindings say what should be there,
 * while the files below ".trellane" are trusted only when their blob id equals the one in the
 * given map. The manifest, the instance settings and the text must then agree with the binding.
 * Failed checks become a notice in the lines rather than an exception, and a separate flag tells
 * the caller that list and files are out of step.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { reading, skillRequests } from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WorkspaceApi } from './documents.ts';

const version = z.int().positive();
const manifest = z.object({ id: z.string(), name: z.string(), version, sha256: z.string() });
const instance = z.object({ siteId: z.string(), skillVersion: version, revision: version });

const bindingsOf = reading(
  skillRequests.ofWebsite,
  skillRequests.ofWebsite.answer.pick({ orgId: true, siteId: true, bindings: true }),
);

/** Every synced file below ".trellane" with the id that the cloud's history gives it. */
type SyncedBlobs = ReadonlyMap<string, string>;

const INCOMPLETE = 'Some enabled website skill files could not be verified for this turn.';

interface SkillLines {
  lines: string[];
  /** Somebody has changed a skill between the reading of its files and that of the list. */
  isOutdated: boolean;
}

/** The lines of "website-context.md" about the website's enabled skills, each checked against the cloud's files. */
export async function siteSkillLines(
  api: WorkspaceApi,
  place: { orgId: string; siteId: string; folder: string; blobs: SyncedBlobs },
  signal?: AbortSignal,
): Promise<SkillLines> {
  const { orgId, siteId, folder, blobs } = place;
  const data = await ask(api, bindingsOf, { org: orgId, site: siteId }).catch(() => undefined);
  // The catch above also swallows an abort, so it is raised again here; otherwise a cancelled turn
  // would go on with the incomplete notice.
  signal?.throwIfAborted();
  // A failed request leaves data undefined, which fails this comparison too.
  if (data?.orgId !== orgId || data.siteId !== siteId)
    return { lines: [INCOMPLETE], isOutdated: false };
  const enabled = data.bindings.filter((binding) => binding.enabled && binding.site_id === siteId);
  let isOutdated = false;
  const lines = await Promise.all(
    enabled.map(async ({ skill_id, skill_version, revision }) => {
      const path = `skills/${skill_id}`;
      const skill = manifest.safeParse(await projectedJson(folder, `${path}/skill.json`, blobs));
      const use = instance.safeParse(await projectedJson(folder, `${path}/instance.json`, blobs));
      const text = await projected(folder, `${path}/SKILL.md`, blobs);
      // What somebody has edited here stays so, however often it is read.
      isOutdated ||= use.success
        ? use.data.revision !== revision
        : !blobs.has(`${path}/instance.json`);
      const shown =
        skill.success &&
        skill.data.id === skill_id &&
        skill.data.version === skill_version &&
        use.data?.siteId === siteId &&
        use.data.skillVersion === skill_version &&
        use.data.revision === revision &&
        text !== undefined &&
        hashOf(text) === skill.data.sha256;
      return shown
        ? `- ${JSON.stringify(skill.data.name)}@${skill_version}: .trellane/${path}/SKILL.md (website settings: .trellane/${path}/instance.json)`
        : undefined;
    }),
  );
  const shown = lines.filter((line) => line !== undefined);
  const isWhole = shown.length === lines.length;
  // With three enabled skills of which one fails, this gives two skill lines and then the notice.
  return { lines: isWhole ? shown : [...shown, INCOMPLETE], isOutdated };
}

/** A synced file that nobody has edited since. */
async function projected(folder: string, path: string, blobs: SyncedBlobs) {
  const known = blobs.get(path);
  if (!known) return undefined;
  const data = await readFile(join(folder, '.trellane', path)).catch(() => undefined);
  return data && blobId(data) === known ? data : undefined;
}

async function projectedJson(folder: string, path: string, blobs: SyncedBlobs): Promise<unknown> {
  try {
    // Malformed JSON ends as undefined, which fails the schema for that one skill instead of
    // rejecting the whole Promise.all.
    return JSON.parse((await projected(folder, path, blobs))?.toString() ?? '');
  } catch {
    return undefined;
  }
}
