export const REPOSITORY_NEEDED = 'Choose the GitHub repository for this website.';
export const NOT_CONNECTED =
  'GitHub is not connected. Open Settings > Connections and connect the account that has access to this website repository.';
export const NO_ACCESS =
  'Trellane cannot access this website repository with your GitHub account. Ask the repository owner to grant access, or allow the repository under Settings > Connections > Manage repository access, then check again.';
/** The window says more about it. */
export const READ_ONLY = 'Ask the repository administrator for write access.';
export const noBranch = (repository: string, branch: string) =>
  `The repository ${repository} has no branch ${branch}. Choose the production branch in the website’s settings under Publishing > Advanced settings, then try again.`;
export const DEFAULT_WITH_SIGNS =
  'The default branch of this repository has a name with signs that a command line carries out, such as $ or ;. Rename it at GitHub, then choose the repository again.';
