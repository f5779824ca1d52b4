import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import { AT_LIMIT, ENDED, NO_MODEL, resetIn, turnFailure } from '../limits.ts';
import type { ProviderEvent } from '../turn.ts';

const FAILURES: Readonly<Record<string, string>> = {
  authentication_failed: ENDED.claudeLogin,
  oauth_org_not_allowed: ENDED.claudePlan,
  billing_error: ENDED.claudeCredit,
  model_not_found: NO_MODEL.claude,
};

/** By the kind of limit. */
const LIMITS: Readonly<Record<string, string>> = {
  seven_day: AT_LIMIT.claudeWeek,
  seven_day_opus: AT_LIMIT.claudeModel,
  seven_day_sonnet: AT_LIMIT.claudeModel,
};

/**
 * Learns why Claude Code gives a turn up. It names the reason in a field of its last message, and a limit in a line before;
 * its sentences change, and the model may write the same of anybody's limits.
 */
export function claudeFailure() {
  let reason: unknown;
  let limit: JsonObject = {};
  return {
    read({ type, error, parent_tool_use_id: helper, rate_limit_info: info }: JsonObject) {
      if (type === 'assistant' && typeof helper !== 'string') reason = error;
      if (type === 'rate_limit_event' && isObject(info) && info.status === 'rejected') limit = info;
    },
    event(): ProviderEvent {
      if (reason === 'rate_limit')
        return turnFailure(
          known(LIMITS, limit.rateLimitType) ?? AT_LIMIT.claudeNow,
          resetIn(limit),
        );
      return turnFailure(
        known(FAILURES, reason) ??
          'Claude Code could not complete this response. Check the official CLI account and usage.',
      );
    },
  };
}

const known = (texts: Readonly<Record<string, string>>, word: unknown) =>
  typeof word === 'string' && Object.hasOwn(texts, word) ? texts[word] : undefined;
