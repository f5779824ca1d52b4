/** Views, triggers and functions run as the accounts that have made them, which only their own server knows. */
export const listOfDefiners = (database: string) =>
  `SELECT HEX(DEFINER) FROM information_schema.views WHERE table_schema='${database}'
UNION SELECT HEX(DEFINER) FROM information_schema.triggers WHERE trigger_schema='${database}'
UNION SELECT HEX(DEFINER) FROM information_schema.routines WHERE routine_schema='${database}'`;

/** Makes those accounts in a server that is thrown away, with rights in the restored database alone. */
export const makeDefiners = (database: string, names: readonly string[]) =>
  names
    .map((name) => {
      const host = name.lastIndexOf('@');
      const account = `${quoted(name.slice(0, host))}@${quoted(name.slice(host + 1))}`;
      return `CREATE USER IF NOT EXISTS ${account};GRANT ALL ON ${database}.* TO ${account}`;
    })
    .join(';');

const quoted = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`;
