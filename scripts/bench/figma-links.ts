/*
 * Reads the connectors of two websites through the API, one with 200 Figma links and one with
 * 5,000, and gives the ratio of the times. Both websites lie in the same workspace and cloud, so
 * the number of links is what sets them apart.
 */
import { startTestCloud } from '../../cloud/test-cloud.ts';
import { connectorRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { ratioOf, timed } from '../measuring.ts';

const RUNS = 40;

/** Every reply waits for its website's connectors, however many designs were ever shared there. */
export async function measure() {
  const cloud = await startTestCloud();
  const person = await cloud.person('ana@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const [few = '', many = ''] = await fillWorkspace(cloud, org, person.user.id, {
    websites: 2,
    chats: 1,
  });
  // Every link has a key of its own and 460 characters of notes, so a read that loads them all
  // would show in the time.
  const share = (site_id: string, count: number) =>
    cloud.database
      .insertInto('figma_references')
      .values(
        Array.from({ length: count }, (_, index) => ({
          site_id,
          file_key: `design${index}`,
          node_id: '',
          source: 'chat' as const,
          notes: 'For the next campaign. '.repeat(20),
        })),
      )
      .execute();
  await share(few, 200);
  await share(many, 5000);

  const read = (site: string) => () =>
    timed(() => person.ask(connectorRequests.ofWebsite, { org, site }));
  const ratio = await ratioOf(read(many), read(few), RUNS);
  await cloud.close();
  return [
    {
      name: 'time to read a website’s connectors with 5,000 Figma links, to 200',
      ratio,
      limit: 1.5,
    },
  ];
}
