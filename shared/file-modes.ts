/** The permissions of many files in one text, as in "644*120 600 644*3": most neighbours have the same. */
export function modesOf(files: readonly { mode?: number | undefined }[]): string {
  const runs: { mode: string; count: number }[] = [];
  for (const file of files) {
    const mode = ((file.mode ?? 0) & 0o7777).toString(8);
    const last = runs.at(-1);
    if (last?.mode === mode) last.count++;
    else runs.push({ mode, count: 1 });
  }
  return runs.map(({ mode, count }) => (count > 1 ? `${mode}*${count}` : mode)).join(' ');
}
