import type { HostingRequest } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';

const labels: Readonly<Record<string, { done: LabelKey; other: LabelKey }>> = {
  add_dns_record: {
    done: 'common.ProviderActionAddedDnsRecord',
    other: 'common.ProviderActionAddDnsRecord',
  },
  delete_dns_record: {
    done: 'common.ProviderActionDeletedDnsRecord',
    other: 'common.ProviderActionDeleteDnsRecord',
  },
  update_dns_record: {
    done: 'common.ProviderActionUpdatedDnsRecord',
    other: 'common.ProviderActionUpdateDnsRecord',
  },
  create_website_subdomain: {
    done: 'common.ProviderActionCreatedSubdomain',
    other: 'common.ProviderActionCreateSubdomain',
  },
  list_websites: {
    done: 'common.ProviderActionCheckedWebsites',
    other: 'common.ProviderActionCheckWebsites',
  },
  list_dns_zones: {
    done: 'common.ProviderActionCheckedDnsDomains',
    other: 'common.ProviderActionCheckDnsDomains',
  },
  list_dns_records: {
    done: 'common.ProviderActionCheckedDnsRecords',
    other: 'common.ProviderActionCheckDnsRecords',
  },
};

const statuses: Readonly<Record<string, LabelKey>> = {
  pending: 'common.label_waiting_for_user',
  running: 'common.label_running',
  failed: 'common.label_failed',
  unknown: 'common.label_outcome_unknown',
  declined: 'common.label_declined',
  expired: 'common.ownedExpired1',
};

const recordTypes = ['A', 'AAAA', 'CNAME', 'MX', 'TXT', 'NS', 'SRV', 'CAA', 'ALIAS'];
const DNS_NAME = /^[a-z0-9_*][a-z0-9_*-]{0,62}(\.[a-z0-9_][a-z0-9_-]{0,62})*$/i;

export interface ActionLine {
  key: string;
  text: string;
  /** Empty when it was done. */
  status: string;
  failed: boolean;
  error: string;
  when: string;
}

type Translate = (key: LabelKey) => string;
type FormatWhen = (time: string) => string;

/** What conversations had the provider do last, in one line each. */
export function recentProviderActions(
  requests: readonly HostingRequest[],
  translate: Translate,
  formatWhen: FormatWhen,
  limit = 5,
): ActionLine[] {
  const timeOf = ({ createdAt }: HostingRequest) => Date.parse(createdAt) || 0;
  return requests
    .filter(({ state }) => state !== 'pending')
    .sort((one, other) => timeOf(other) - timeOf(one))
    .slice(0, limit)
    .map((request) => providerActionLine(request, translate, formatWhen));
}

export function providerActionLine(
  request: HostingRequest,
  translate: Translate,
  formatWhen: FormatWhen,
): ActionLine {
  const { requestId, tool, state, error = '', createdAt } = request;
  const isDone = state === 'done';
  const label = Object.hasOwn(labels, tool) ? labels[tool] : undefined;
  const action = label ? translate(isDone ? label.done : label.other) : humanizeToolName(tool);
  const target = providerActionTarget(request.arguments ?? {});
  const status = Object.hasOwn(statuses, state) ? statuses[state] : undefined;
  return {
    key: requestId,
    text: target ? `${action} ${target}` : action,
    status: isDone ? '' : translate(status ?? 'common.label_outcome_unknown'),
    failed: state === 'failed' || state === 'unknown',
    error: isDone ? '' : error,
    when: formatWhen(createdAt),
  };
}

/** The DNS record or domain that a request is about. An agent wrote it: only what is a name is shown as one. */
export function providerActionTarget(sent: Readonly<Record<string, unknown>>): string {
  const [domain, name, parent, label] = [sent.domain, sent.name, sent.parent, sent.label].map(
    dnsName,
  );
  if (parent && label) return `${label}.${parent}`;
  if (!domain) return '';
  const type = recordTypes.find((known) => known === sent.type);
  const isWhole = name === domain || name?.endsWith(`.${domain}`);
  const full = !name || isWhole ? name || domain : `${name}.${domain}`;
  return type ? `${full} (${type})` : full;
}

const dnsName = (value: unknown) =>
  typeof value === 'string' && value.length <= 253 && DNS_NAME.test(value)
    ? value.toLowerCase()
    : '';

export function humanizeToolName(tool: string): string {
  const words = tool
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[^A-Za-z0-9]+/g, ' ')
    .trim()
    .toLowerCase();
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : tool;
}
