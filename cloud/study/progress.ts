/*
 * Reads how far a website's Study has come and joins the website row, the study row, its present
 * student and the documents into one answer. Reading does not begin a Study: without a study row
 * `coverage` is null, whereas `withStudy` would insert one.
 */
import type { StudyProgress } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { type Access, atLeast } from '../rights/index.ts';
import { located } from './manifest.ts';
import { studentOf } from './study.ts';

/** How well a website is known, as people see it. */
export async function studyProgress(
  database: Database,
  access: Access,
  { siteId, userId }: { siteId: string; userId: string },
): Promise<Sendable<StudyProgress>> {
  const { id, hosting_id, ...site } = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id', 'study_method', 'study_revision', 'studied_at'])
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  const study = await database
    .selectFrom('studies')
    .selectAll()
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  // Stays undefined when the run in the study row has no live access, and `studiedBy` then drops
  // out of the answer.
  const student = study && (await studentOf(database, study));
  const present = await database
    .selectFrom('documents')
    .selectAll()
    .where('site_id', '=', siteId)
    .execute();
  // The cursor of an update is the number of documents flagged `updated`: one of ten gives 1. A
  // Study that is no update has no cursor.
  return {
    site,
    canStudy: access.edits && atLeast(access.toSite({ id, hosting_id }), 'operate'),
    ...(student && student.id !== userId && { studiedBy: student.name }),
    stages: [],
    coverage: study
      ? {
          native: true,
          purpose: study.purpose,
          phase: study.phase,
          ...(study.purpose === 'update' && {
            cursor: study.documents.filter(({ updated }) => updated).length,
          }),
          documents: located(study.documents, present).map(({ id, path, level }) => ({
            id,
            path,
            level,
          })),
        }
      : null,
    run: null,
  };
}
