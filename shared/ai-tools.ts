/**
 * What the makers of the AI tools decide: a team that releases its own build checks these values first.
 * A tool without an installer address is not installed by the app; the person installs it.
 */
export interface InstallerAddress {
  url: string;
  /** Of the script, in hexadecimal. Without it the script is trusted for the host it comes from. */
  sha256?: string;
}

export const INSTALLERS: Readonly<
  Record<'claude-code' | 'codex', { macos?: InstallerAddress; windows?: InstallerAddress }>
> = {
  'claude-code': {
    macos: { url: 'https://claude.ai/install.sh' },
    windows: { url: 'https://claude.ai/install.ps1' },
  },
  codex: {
    macos: { url: 'https://chatgpt.com/codex/install.sh' },
    windows: { url: 'https://chatgpt.com/codex/install.ps1' },
  },
};

/** An installer script, and whatever it redirects to, comes from these hosts only. */
export const INSTALLER_HOSTS: readonly string[] = [
  'claude.ai',
  'downloads.claude.ai',
  'chatgpt.com',
];

/** The pages on which Codex may let a person sign in. */
export const CODEX_SIGN_IN_HOSTS: readonly string[] = [
  'auth.openai.com',
  'auth0.openai.com',
  'chatgpt.com',
];

/** How Claude Code names a sign-in with a subscription; only this one can the app sign out. */
export const CLAUDE_SUBSCRIPTION = 'claude.ai';
