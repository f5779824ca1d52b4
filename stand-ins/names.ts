import { Socket } from 'node:net';

/** Where a name with its port leads: "harborbakery.example:443" to "127.0.0.1:40123". */
export type Names = Record<string, string>;

interface Target {
  host?: string;
  port?: number | string;
}

/**
 * Leads connections of this process to the computer that plays the example world. Programs are started with
 * this module in front of them, so that none of them knows of it.
 */
export function leadNames(names: () => Names) {
  const { connect } = Socket.prototype;
  const led = (target: Target): Target => {
    const way = names()[`${target.host}:${target.port}`];
    if (!way) return target;
    const [host, port] = way.split(':');
    return { ...target, host, port: Number(port) };
  };
  Socket.prototype.connect = function (this: Socket, ...given: unknown[]) {
    const [first] = given;
    // Node hands its own calls over as one list.
    if (Array.isArray(first)) first[0] = led(first[0] as Target);
    else if (typeof first === 'object' && first !== null) given[0] = led(first);
    return Reflect.apply(connect, this, given);
  } as typeof connect;
}
