/** A text file; its path is relative, with "/" between the parts. */
export interface SourceFile {
  path: string;
  content: string;
}

/** The website's source as the cloud has it. */
export interface SourceSnapshot {
  repository: string;
  revision: string;
  files: readonly SourceFile[];
}

export const MOST_FILE_BYTES = 256_000;
export const MOST_CHANGED_FILES = 200;
/** Of the changes as JSON. */
export const MOST_CHANGED_CHARACTERS = 2_000_000;

export const DELETED = 'Source deletion requires a separate reviewed deployment procedure.';
