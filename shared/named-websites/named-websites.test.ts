import { expect, test } from 'vitest';
import { websitesNamed } from './index.ts';

// The commands begin at the bakery. The shop lies in the bakery's folder, and the trail's own is a link.
const home = '/home/studio';
const folders = {
  bakery: [`${home}/bakery`],
  shop: [`${home}/bakery/shop`],
  trail: [`${home}/trail`, '/srv/trail.example'],
  books: [`${home}/clients/books.example/public_html`],
};
const websites = Object.entries(folders).map(([name, places]) => ({
  name,
  address: `https://${name}.example`,
  folders: places,
}));

const named = (command: string, begins = folders.bakery) =>
  websitesNamed(command, { home, begins, websites })
    .flatMap((website) => (website.folders === begins ? [] : website.name))
    .join(' ');

test.each([
  ['cd ../trail && wp option update blogname x', 'trail'],
  ['cd ..; cd trail; wp option update blogname x', 'trail'],
  ['cd .. && echo x > trail/index.php', 'trail'],
  ['cd wp-content\ncd ../..\nrm trail/index.php', 'trail'],
  ['cat /home/studio/trail/wp-config.php', 'trail'],
  ['cat //home/./studio//trail/wp-config.php', 'trail'],
  ['wp --path=/srv/trail.example plugin list', 'trail'],
  ['wp --path=../trail plugin list', 'trail'],
  ['wp --url=trail.example option get home', 'trail'],
  ['wp --url="https://www.trail.example/" option get home', 'trail'],
  ['rm ~/trail/.htaccess', 'trail'],
  ['rm ~studio/trail/.htaccess', 'trail'],
  ['rm "$HOME"/trail/.htaccess', 'trail'],
  [`rm $\{HOME}/tr""ail/.htaccess`, 'trail'],
  ["rm $'../trail'/x", 'trail'],
  ['rm ../tr\\ail/x', 'trail'],
  ['PLACE=../trail; rm -r $PLACE', 'trail'],
  ['grep DB_PASSWORD ~/tr*/wp-config.php', 'trail'],
  ['cp x.php ../{trail,other}/', 'trail'],
  ['cd ../t?ail && ls', 'trail'],
  ['ln -s ../trail wp-content/uploads/t', 'trail'],
  ['tar -C../trail -xf x.tar', 'trail'],
  ['rsync -a ./ localhost:/home/studio/trail/', 'trail'],
  [`bash -c 'cd .. && rm -r "trail"'`, 'trail'],
  [`php -r "unlink('../trail/index.php');"`, 'trail'],
  [`wp eval 'file_put_contents("/home/studio/trail/x.php", "");'`, 'trail'],
  ['echo "$(cat ../trail/wp-config.php)"', 'trail'],
  ['(cd wp-content && ls); cat ../trail/x', 'trail'],
  ['# it’s not\ncat ../trail/x', 'trail'],
  ['mv ~/clients/books.example /tmp', 'books'],
  ['cat /proc/self/cwd/../trail/x', 'trail'],
  ['cat /proc/1/root/srv/trail.example/x', 'trail'],
  ['rm wp-content/up/clients/books.example/public_html/index.php', 'books'],
  [`php -r 'unlink(dirname(getcwd()) . "/clients/books.example/public_html/x.php");'`, 'books'],
  [
    `python3 -c "import os; os.chdir('..'); os.remove('clients/books.example/public_html/x')"`,
    'books',
  ],
  ['ln -s .. wp-content/up', 'shop trail books'],
  ['rm -rf ~/*', 'shop trail books'],
  ['for site in ~/*/; do wp --path=$site core update; done', 'shop trail books'],
  ['find ~ -name "*.php" -delete', 'shop trail books'],
  ['find .. -name x.php -exec sed -i s/a/b/ {} +', 'shop trail books'],
  ['grep -rl old ~ | xargs sed -i s/old/new/', 'shop trail books'],
  ['find ~ -name x | while read -r file; do rm "$file"; done', 'shop trail books'],
  ['sed -i s/a/b/ $(grep -rl a ..)', 'shop trail books'],
  ['chmod -R 777 /home', 'shop trail books'],
  ['rm -rf shop/wp-content', 'shop'],
  ['chown -R www-data .', 'shop'],
])('%s names another website', (command, websites) => {
  expect(named(command)).toBe(websites);
});

test.each([
  'wp option update blogdescription "Our shop, and the trail: 24 / 7"',
  'wp search-replace https://trail.example https://bakery.example --dry-run',
  'wp post create --post_title="../" --post_content=\'<a href="/shop/">shop</a>\'',
  'wp db query "SELECT * FROM wp_posts /* all */"',
  'wp --path=/home/studio/bakery plugin list',
  'curl -sI https://trail.example',
  'for page in / /our-bread/ /trail/; do curl -so /dev/null "$(wp option get home)$page"; done',
  'cat /home/studio/bakery/wp-config.php ~/bakery/.htaccess',
  'cd wp-content/cache && rm -rf ../cache/*; cd - && ls ..',
  'rm -rf wp-content/cache/* /tmp/trail',
  'find . -name "*.php" -exec grep -l eval {} +',
  'find / -name php.ini 2>/dev/null',
  'du -sh ~/* | sort -h',
  'ls -la ~ /home .. && tail ~/logs/trail.example/error.log',
  'tar --exclude=./shop -czf ~/bakery.tgz -C .. bakery',
  'mv dump.sql ~ && chmod 711 ~',
  'WP=$(find ~ -name wp-cli.phar | head -n 1)',
])('%s names no other website', (command) => {
  expect(named(command)).toBe('');
});

test('a website that lies in the folder of another one is at home there', () => {
  const work = 'chmod -R 755 . && cat /home/studio/bakery/shop/wp-config.php ../shop/index.php';
  expect(named(work, folders.shop)).toBe('');
  expect(named('cat ../wp-config.php', folders.shop)).toBe('bakery');
});

test('an alias of WP-CLI names the websites that it stands for', () => {
  const aliases =
    '@own:\n  path: ~/bakery\n@trail:\n  path: ~/trail\n@both:\n  - @own\n  - @trail\n';
  const surroundings = { home, begins: folders.bakery, websites, aliases };
  const met = (command: string) =>
    websitesNamed(command, surroundings).map((website) => website.name);
  expect(met('wp @own plugin list')).toEqual(['bakery']);
  expect(met('wp @trail plugin update --all')).toEqual(['trail']);
  for (const group of ['@both', '@all'])
    expect(met(`wp ${group} core update`)).toEqual(['bakery', 'trail']);
  expect(met('wp user create @jo jo@trail.example')).toEqual([]);
});

test('a pattern of many signs keeps nobody waiting', () => {
  const path = `../${'*a'.repeat(30)}b/x`;
  expect(named(`cat ${path}`)).toBe('trail');
});
