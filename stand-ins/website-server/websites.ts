import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { EXAMPLE_WEBSITES, exampleSitePath } from '../../shared/example-websites.ts';

/** What the small `wp` reads and writes in place of a database. */
export interface SiteData {
  options: Record<string, string>;
  activePlugins: string[];
  theme: string;
  posts: { ID: number; post_title: string; post_name: string; post_status: string }[];
  users: { ID: number; user_login: string; display_name: string; roles: string }[];
}

export const DATA_FILE = 'site-data.json';

/** Writes the files of every example website that is not there yet. */
export function placeWebsites(home: string) {
  for (const { name, host, wordpress } of EXAMPLE_WEBSITES) {
    const folder = exampleSitePath(home, host);
    if (existsSync(folder)) continue;
    const write = (path: string, content: string) => {
      const file = join(folder, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, content);
    };
    const data: SiteData = {
      options: {
        siteurl: `https://${host}`,
        home: `https://${host}`,
        blogname: name,
        blogdescription: 'An example website',
        admin_email: `hello@${host}`,
        timezone_string: 'Europe/Kyiv',
      },
      activePlugins: ['simple-forms'],
      theme: 'harbor',
      posts: [
        { ID: 1, post_title: 'Welcome', post_name: 'welcome', post_status: 'publish' },
        { ID: 2, post_title: 'Opening hours', post_name: 'opening-hours', post_status: 'publish' },
        { ID: 3, post_title: 'Winter offer', post_name: 'winter-offer', post_status: 'draft' },
      ],
      users: [{ ID: 1, user_login: 'robin', display_name: 'Robin Vale', roles: 'administrator' }],
    };
    write('wp-config.php', "<?php\ndefine( 'DB_NAME', 'example' );\n");
    write('wp-includes/version.php', `<?php\n$wp_version = '${wordpress}';\n`);
    write('index.php', "<?php\nrequire __DIR__ . '/wp-blog-header.php';\n");
    write('.htaccess', '# BEGIN WordPress\n# END WordPress\n');
    write(
      'wp-content/plugins/simple-forms/simple-forms.php',
      '<?php\n/*\nPlugin Name: Simple Forms\nVersion: 2.4.0\n*/\n',
    );
    write(
      'wp-content/plugins/page-cache/page-cache.php',
      '<?php\n/*\nPlugin Name: Page Cache\nVersion: 1.9.3\n*/\n',
    );
    write(
      'wp-content/themes/harbor/style.css',
      '/*\nTheme Name: Harbor\nVersion: 1.2.0\n*/\nbody { font-family: serif; }\n',
    );
    // Beside the website and not in it, as a database is.
    writeFileSync(join(folder, '..', DATA_FILE), JSON.stringify(data, null, 2));
  }
}
