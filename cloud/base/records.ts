import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import type { Row } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';

/** A website as callers know it. */
export const WEBSITE_FIELDS = [
  'id',
  'hosting_id',
  'name',
  'url',
  'status',
  'kind',
  'platform',
  'platform_version',
  'identified_by',
  'identification_confidence',
  'address_proof',
  'runtime',
  'architecture',
  'capabilities',
  'verified_at',
  'last_check_at',
  'last_check_error',
  'verification',
  'connection',
  'study_status',
  'study_revision',
  'studied_at',
  'production_site_id as trellane_site_id',
  'staging_detached_at',
  'lifecycle_revision',
] as const;

/**
 * By which of its logins a website is worked on. One that turned out to reach more than the website lets in nobody who has
 * the website alone.
 */
export const WORKING_KEYS = ['verified', 'too-wide'];

/** A website's own login counts for nobody else until it was looked at again after whatever has come to its server. */
export function keyState({ state, look_again_at }: KeyState) {
  if (state === 'too-wide') return 'not-isolated';
  return state === 'verified' && look_again_at ? 'checking' : state;
}

export interface KeyState {
  state: string;
  look_again_at: Date | string | null;
}

/** What of a conversation its record is made of. */
export const CHAT_FIELDS = [
  'id',
  'site_id',
  'title',
  'user_id',
  'created_at',
  'onboarding_version',
] as const;

/** A conversation as callers know it. */
export const chatRecord = ({
  onboarding_version,
  ...chat
}: Pick<Row<'chats'>, (typeof CHAT_FIELDS)[number]>): Sendable<
  WorkspaceSnapshot['chats'][number]
> => ({
  ...chat,
  ...(onboarding_version !== null && { onboarding_version }),
});
