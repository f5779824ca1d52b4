import { Activity, ChartColumn, Flame, type LucideIcon, PenTool, Search } from 'lucide-react';
import type { LabelKey } from '../../shared/texts/index.ts';

export interface CatalogueEntry {
  /** Its page in the address. */
  id: string;
  name: string;
  icon: LucideIcon;
  /** By its English text. */
  category: string;
  description: LabelKey;
  /** What the cloud calls it; nothing where a workspace shares no accounts. */
  provider?: string;
  /** What it will bring once it can be connected, by the English text. */
  plans?: readonly string[];
}

/** Every connector that Trellane knows. */
export const catalog: readonly CatalogueEntry[] = [
  {
    id: 'figma',
    name: 'Figma',
    icon: PenTool,
    category: 'Design',
    description: 'connections.ConnectorsPanelBringDesignsFramesAndLayerDetails',
    provider: 'figma',
  },
  {
    id: 'analytics',
    name: 'Google Analytics',
    icon: ChartColumn,
    category: 'Analytics',
    description: 'connections.ConnectorsPanelExploreWebsiteTrafficAudiencesAndPage',
    provider: 'google-analytics',
    plans: [
      'Choose a GA4 property you can access',
      'Read traffic, audience and page reports',
      'Compare performance across date ranges',
    ],
  },
  {
    id: 'search-console',
    name: 'Google Search Console',
    icon: Search,
    category: 'Search',
    description: 'connections.ConnectorsPanelUnderstandSearchQueriesClicksAndYour',
    provider: 'google-search-console',
    plans: [
      'Choose a Search Console property you can access',
      'Read queries, clicks, impressions and positions',
      'Review search performance for your website',
    ],
  },
  {
    id: 'clarity',
    name: 'Microsoft Clarity',
    icon: Activity,
    category: 'Behavior analytics',
    description: 'connections.ConnectorsPanelUnderstandEngagementScrollingAndVisitorBehavior',
    provider: 'clarity',
  },
  {
    id: 'hotjar',
    name: 'Hotjar / Contentsquare',
    icon: Flame,
    category: 'Behavior analytics',
    description: 'connections.ConnectorsPanelExploreJourneysFunnelsAndWebsiteExperience',
  },
];

/** The entry of what the cloud calls a provider. */
export const connectorInfo = (provider: string) =>
  catalog.find((entry) => entry.provider === provider);
