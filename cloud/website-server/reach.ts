import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { Refusal } from '../http/refusal.ts';

/** Private networks, this computer itself, and what is linked to it. */
const INNER = [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16'],
  ...['172.16.0.0/12', '192.168.0.0/16', '::/127', 'fc00::/7', 'fe80::/10'],
];

export class InnerAddress extends Refusal {
  constructor() {
    super(
      409,
      'This address lies in a private network, where Trellane calls nobody. Whoever runs the service can allow it with TRELLANE_PRIVATE_ADDRESSES.',
    );
  }
}

/**
 * Leads connections to addresses that people have entered, and none of them into the service's own network, where
 * programs trust whoever reaches them. It looks at the very address that is connected to: a name may lead elsewhere the
 * next time.
 */
export class Reach {
  readonly #inner = listOf(...INNER);
  readonly #exceptions: { list: BlockList; port: number | undefined }[];
  /** The names that are being looked up: the system does that for a few at a time, and one may never be answered. */
  readonly #asked = new Map<string, Promise<LookupAddress[]>>();

  /** Inner addresses that may be called all the same, as "10.1.2.3", "10.1.2.3:22" or "10.1.0.0/16". */
  constructor(exceptions: readonly string[] = []) {
    this.#exceptions = exceptions.map((exception) => {
      const [, address = exception, port] = /^([\d.]+|\[.+\]):(\d+)$/.exec(exception) ?? [];
      return { list: listOf(withoutBrackets(address)), port: port ? Number(port) : undefined };
    });
  }

  /** Where to connect, in the form that Node takes. An inner address becomes a failure of the connection. */
  to(hostname: string, port: number): { host: string; port: number; lookup: LookupFunction } {
    const named = withoutBrackets(hostname);
    const isRefused = isIP(named) !== 0 && !this.#mayCall(named, port);
    return {
      // Only names are looked up.
      host: isRefused ? 'inner.invalid' : named,
      port,
      lookup: (name, options, found) => {
        if (isRefused) return found(new InnerAddress(), '');
        this.#addressesOf(name).then(
          (all) => {
            const open = all.filter(({ address }) => this.#mayCall(address, port));
            const [first] = open;
            if (!first) found(new InnerAddress(), '');
            else if (options.all) found(null, open);
            else found(null, first.address, first.family);
          },
          (error) => found(error, ''),
        );
      },
    };
  }

  #addressesOf(name: string): Promise<LookupAddress[]> {
    const asked = this.#asked.get(name);
    if (asked) return asked;
    const answer = lookup(name, { all: true }).finally(() => this.#asked.delete(name));
    this.#asked.set(name, answer);
    return answer;
  }

  #mayCall(address: string, port: number): boolean {
    return (
      !holds(this.#inner, address) ||
      this.#exceptions.some((one) => (one.port ?? port) === port && holds(one.list, address))
    );
  }
}

const withoutBrackets = (host: string) => host.replace(/^\[(.*)\]$/, '$1');
const kindOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4');
const holds = (list: BlockList, address: string) => list.check(address, kindOf(address));

function listOf(...networks: string[]): BlockList {
  const list = new BlockList();
  for (const network of networks) {
    const [address = '', length] = network.split('/');
    if (!isIP(address))
      throw new Error(`TRELLANE_PRIVATE_ADDRESSES takes addresses and networks, not “${network}”.`);
    if (length === undefined) list.addAddress(address, kindOf(address));
    else list.addSubnet(address, Number(length), kindOf(address));
  }
  return list;
}
