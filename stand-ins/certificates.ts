/*
 * Has openssl make an authority and one certificate signed by it for a list of host names, and
 * keeps them in a folder. A later call with the same names reads them back.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Makes an authority of the example world, and a certificate for all of the names. */
export function certificates(folder: string, hosts: readonly string[]) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = (name: string) => join(folder, name);
  const wanted = hosts.map((host) => `DNS:${host}`).join(',');
  const names = file('names.txt');
  // The list is compared as one text, so the same hosts in another order also bring a new
  // authority, which clients then have to trust anew.
  if (!existsSync(names) || readFileSync(names, 'utf8') !== wanted) {
    const openssl = (...args: string[]) =>
      execFileSync('openssl', args, { cwd: folder, stdio: 'ignore' });
    const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];
    const life = ['-days', '3650'];
    openssl(
      'req',
      '-x509',
      ...key,
      ...life,
      '-subj',
      '/CN=Trellane examples',
      '-keyout',
      'ca.key',
      '-out',
      'ca.pem',
    );
    openssl('req', ...key, '-subj', '/CN=Examples', '-keyout', 'site.key', '-out', 'site.csr');
    writeFileSync(file('extensions'), `subjectAltName=${wanted}\n`);
    openssl(
      'x509',
      '-req',
      '-in',
      'site.csr',
      '-CA',
      'ca.pem',
      '-CAkey',
      'ca.key',
      '-CAcreateserial',
      ...life,
      '-extfile',
      'extensions',
      '-out',
      'site.pem',
    );
    // Written last: if openssl throws before this, the names do not match and the next call makes
    // everything again.
    writeFileSync(names, wanted);
  }
  return {
    authority: file('ca.pem'),
    key: readFileSync(file('site.key'), 'utf8'),
    cert: readFileSync(file('site.pem'), 'utf8'),
  };
}
