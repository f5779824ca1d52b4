import type { Database } from '../../cloud/database/index.ts';
import { PAGES, type PageEntry } from '../../renderer/pages/index.ts';
import { type Page, routeUrl } from '../../renderer/routes/index.ts';

/** Every page of the app with each of its sections; one of a hosting and of an Action among them. */
export async function pageAddresses(database: Database): Promise<string[]> {
  const first = async (table: 'hostings' | 'tasks') =>
    (await database.selectFrom(table).select('id').executeTakeFirstOrThrow()).id;
  const hosting = await first('hostings');
  const sections: Partial<Record<Page, readonly string[]>> = {
    connectors: ['figma', 'analytics', 'hotjar', 'clarity'],
    actions: [await first('tasks')],
  };
  return Object.entries<PageEntry>(PAGES).flatMap(([name, { section }]) => {
    const page = name as Page;
    const known = section instanceof RegExp ? sections[page] : section;
    const hostingId = page === 'hosting-connection' ? { hostingId: hosting } : {};
    return ['', ...(known ?? [])].map((section) =>
      routeUrl({ page, section, ...hostingId }, true).replace('#', ''),
    );
  });
}
