/*
 * Picks one line of text for a connector on a website, where the first condition that holds
 * decides.
 */
import type { SiteConnectorEntry } from '../../shared/cloud/index.ts';
import { t } from '../language/index.ts';

/** In one line how a connector stands on a website. */
export function connectorSummary({ binding, suggestedAccountId }: SiteConnectorEntry): string {
  if (!binding)
    return t(
      suggestedAccountId ? 'connections.siteConnectorsReady' : 'connections.siteConnectorsNotSetUp',
    );
  const { state, attention, accountLabel, resourceName } = binding;
  // Detached goes before attention: a binding with both reads as not used, without a call to
  // repair it.
  if (state === 'detached') return t('connections.siteConnectorsNotUsed');
  if (attention === 'account') return t('connections.siteConnectorsAttentionAccountShort');
  if (attention === 'resource') return t('connections.siteConnectorsAttentionResourceShort');
  if (state === 'needs-resource')
    return t('connections.siteConnectorsNeedsProperty', { account: accountLabel ?? '' });
  // A missing name drops out with its separator: 'Bakery' without an account gives just 'Bakery'.
  return [resourceName, accountLabel].filter(Boolean).join(' · ');
}
