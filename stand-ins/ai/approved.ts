import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { onServer, quoted } from './on-server.ts';

export const UNREAD = 'What was approved on staging can’t be read there. Is it this?';

/**
 * What WP-CLI has written on the staging website is brought as it stands there now: the order would write it anew. Answers
 * the commands, or what is to be asked.
 */
export async function asApproved(turn: Turn, commands: string[]): Promise<string[] | string> {
  const { recovery, website } = Object(parsedJson(turn.prompt));
  const reports = String(Object(recovery).stagingReports?.join('\n') ?? '');
  const { stagingFolder, stagingUrl } = Object(website?.website?.delivery);
  const read = async (command: string): Promise<unknown> => {
    if (stagingFolder) {
      const there = `cd ${quoted(stagingFolder)} && [ "$(wp option get home)" = ${quoted(stagingUrl)} ]`;
      const output = await onServer(turn, `${there} && wp ${command} --format=json`);
      const found = parsedJson(output ?? '');
      if (found !== undefined) return found;
    }
    const { text } = await turn.callAppTool('wordpress_inspect', { wp: command, onStaging: true });
    return Object(parsedJson(text)).found;
  };

  const written: string[] = [];
  const later = JSON.stringify(Object(recovery).unapproved ?? []);
  for (const [success, name] of reports.matchAll(/^Success: Updated '([\w-]+)' option\./gm)) {
    const value = await read(`option get ${name}`);
    if (value === undefined) return `${UNREAD}\n\n${reports}`;
    // Staging shows what nobody has approved. This report names no values, but the order does.
    if (later.includes(success) && later.includes(JSON.stringify(String(value)).slice(1, -1))) {
      written.push(...commands.filter((command) => command.includes(`wp option update ${name} `)));
      continue;
    }
    written.push(`wp option update ${name} ${quoted(String(value))}`);
  }
  for (const [, id] of reports.matchAll(/^Success: \w+ post (\d+)\./gm)) {
    const post = await read(`post get ${id}`);
    if (post === undefined) return `${UNREAD}\n\n${reports}`;
    const fields = FIELDS.map((name) => `--${name}=${quoted(String(Object(post)[name]))}`);
    const { post_type: type, post_name: slug } = Object(post);
    written.push(
      `id=$(wp post list --post_type=${type} --name=${slug} --field=ID)\nwp post \${id:+update} \${id:-create} ${fields.join(' ')}`,
    );
  }
  const others = commands.filter((command) => !/wp (?:option|post) /.test(command));
  return written.length ? [...others, ...written] : commands;
}

const FIELDS = ['post_type', 'post_name', 'post_title', 'post_status', 'post_content'];
