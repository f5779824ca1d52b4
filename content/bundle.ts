/** A text with the SHA-256 of its UTF-8 bytes, as 64 lower-case hexadecimal digits. */
interface Document {
  path: string;
  instructions: string;
  sha256: string;
}

export interface RuntimeFile {
  path: string;
  text: string;
  sha256: string;
}

/** A procedure of the service. `modes` are the runtime modes whose instructions hold it. */
export interface SystemSkill extends Document {
  id: string;
  version: string;
  description: string;
  modes: readonly string[];
}

export interface HostingProviderGuide extends Document {
  id: string;
  name: string;
  version: string;
}

/** A skill that a workspace can connect to its websites. */
export interface LibrarySkill extends Document {
  id: string;
  key: string;
  name: string;
  version: string;
  revision: number;
  kind: 'execution' | 'review';
  category: string;
  capabilities: readonly string[];
  description: string;
}

export interface AgentDefinition extends Document {
  id: string;
  version: string;
  kind: 'website' | 'system';
  status: 'runtime' | 'scaffold';
}

export interface ConnectorPackage extends Document {
  id: string;
  provider: string;
  title: string;
  version: string;
  settings: 'references' | 'single-resource';
  transports: readonly string[];
  capabilities: { code: readonly string[]; procedure: readonly string[] };
  requirements: { runs: string; authorization: string; device: string };
}

/** What the person reads when a conversation opens for a skill. */
export interface SkillMessages {
  opening: string;
  resume: string | null;
  recommend?: string;
}

/** The starting structure of every website's context; `sha256` covers the compact JSON of `files`. */
export interface WebsiteTemplate {
  version: string;
  root: string;
  files: readonly RuntimeFile[];
  sha256: string;
}

/** Everything an agent is told, as the program carries it. */
export interface Bundle {
  schemaVersion: 1;
  version: string;
  entrypoint: RuntimeFile;
  skills: readonly SystemSkill[];
  hostingProviders: readonly HostingProviderGuide[];
  sourceRoot: string;
  references: readonly string[];
  template: WebsiteTemplate;
  library: readonly LibrarySkill[];
  agents: readonly AgentDefinition[];
  connectors: readonly ConnectorPackage[];
  messages: Readonly<Record<string, SkillMessages>>;
  /** The installed files. Their order and the order of their fields are part of the core's identity. */
  files: readonly RuntimeFile[];
}
