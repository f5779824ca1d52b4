import { CircleAlert } from 'lucide-react';
import type { ProviderId } from '../../shared/bridge/index.ts';
import { actionRequests } from '../../shared/cloud/index.ts';
import { asActionsChange, useRemote } from '../cloud/index.ts';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useAi, useNavigation, useWorkspace } from '../window/index.ts';

const NAMES = { 'claude-code': 'Claude Code', codex: 'ChatGPT' } as const;
const SENTENCES = {
  login: 'actions.accountLogin',
  plan: 'actions.accountPlan',
  credit: 'actions.accountCredit',
} as const;

/** Says on every page what the person has to mend of their AI accounts, until these work again. */
export function EndedAccounts() {
  const t = useT();
  const { orgId } = useWorkspace();
  const { navigate } = useNavigation();
  const { refreshProvider } = useAi();
  const { value } = useRemote(actionRequests.endedAccounts, { org: orgId }, asActionsChange);
  function signIn(provider: ProviderId) {
    navigate('settings');
    // The window may have asked last when somebody was still signed in.
    refreshProvider(provider).catch(() => {});
  }
  return value?.accounts.map(({ computer, provider, ended }) => (
    <div key={`${computer} ${provider}`} role="status" className="notice-bar">
      <CircleAlert />
      <span className="min-w-0 flex-1">
        {t(SENTENCES[ended], { ai: NAMES[provider], computer })}
      </span>
      {ended === 'login' && (
        <Button variant="outline" size="sm" onClick={() => signIn(provider)}>
          {t('common.WorkbenchSettings')}
        </Button>
      )}
    </div>
  ));
}
