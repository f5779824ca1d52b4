/*
 * Builds the labelled lines that describe a website: its address, connection, server access,
 * hosting, provider, platform, path and capabilities. websiteFacts is a plain function that
 * returns label and value pairs in the order of its array, and leaves it to the caller to lay them
 * out. Most values are strings, but the connection is an element, so that Connection can use the
 * language hook and show several parts under one label.
 */
import type { ReactNode } from 'react';
import type { Hosting, Website, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import { errorText, ownedCopy, t, useT } from '../language/index.ts';
import {
  checkTimeText,
  healthLabel,
  websiteHealth,
  websiteKind,
  websitePlatform,
} from '../websites/index.ts';

type Fact = readonly [label: string, value: ReactNode];

/** What is known of a website, as labelled lines. */
export function websiteFacts(
  site: Website,
  data: WorkspaceSnapshot,
  hosting: Hosting | undefined,
): Fact[] {
  const { verification, connection } = site;
  const unverified = t('common.InspectorNotVerified');
  const unavailable = t('common.InspectorUnavailable');
  // WordPress has both of its lines in every case, with the unverified text where a version is
  // missing. Another platform has its first line in every case, but runtime and architecture only
  // when they are known: with a runtime and no architecture this gives two lines.
  const platform: Fact[] =
    websiteKind(site) === 'wordpress'
      ? [
          ['WordPress', site.platform_version || verification.wordpress || unverified],
          ['WP-CLI', verification.wpCli || unverified],
        ]
      : [
          [t('common.ownedPlatform50'), ownedCopy(websitePlatform(site))],
          ...(site.runtime ? [[t('common.ownedRuntime51'), site.runtime] as const] : []),
          ...(site.architecture
            ? [[t('common.ownedArchitecture52'), site.architecture] as const]
            : []),
        ];
  return [
    [t('common.WorkspacePanelsWebsite'), site.url],
    [t('websites.HostingConnectionConnection'), <Connection key="" site={site} data={data} />],
    ...(verification.serverAccess
      ? [
          [
            t('common.InspectorServerAccess'),
            t(
              verification.serverAccess === 'password'
                ? 'common.InspectorServerAccessPassword'
                : 'common.InspectorServerAccessKey',
            ),
          ] as const,
        ]
      : []),
    [t('websites.WebsiteEnvironmentHosting'), hosting?.name ?? unavailable],
    [
      t('common.WorkspacePanelsProvider'),
      hosting ? ownedCopy(providerOf(hosting.provider).name) : unavailable,
    ],
    ...platform,
    [t('common.ownedSitePath53'), connection.sitePath || verification.sitePath || unverified],
    [
      t('common.ownedCapabilities54'),
      site.capabilities.join(', ') || t('common.InspectorNoneVerified'),
    ],
  ];
}

function Connection({ site, data }: { site: Website; data: WorkspaceSnapshot }) {
  const text = useT();
  // A website without a grant is a normal case: grant is then undefined, and websiteHealth is
  // asked all the same.
  const grant = data.website_grants.find(({ site_id }) => site_id === site.id);
  const health = websiteHealth(site, grant);
  return (
    <>
      {healthLabel(health.label)}
      {site.last_check_at && ` · ${checkTimeText(site.last_check_at)}`}
      {site.last_check_error && (
        <p role="status" className="text-warn">
          {errorText(site.last_check_error)}
        </p>
      )}
      {health.check === 'failed' && (
        <p>
          {text('common.InspectorLastSuccessfulCheck')}{' '}
          {checkTimeText(site.verified_at) || text('common.InspectorNoneYet')}
        </p>
      )}
    </>
  );
}
