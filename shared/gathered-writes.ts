import type { Duplex } from 'node:stream';

/**
 * Has a connection send together what is written to it in one turn. The libraries write every packet in several parts, each
 * of which would cost a call to the system and a packet on the network.
 */
export function gatherWrites<Connection extends Duplex>(connection: Connection): Connection {
  const write = connection.write.bind(connection) as (...given: unknown[]) => boolean;
  let gathers = false;
  connection.write = (...given: unknown[]) => {
    if (!gathers) {
      gathers = true;
      connection.cork();
      process.nextTick(() => {
        gathers = false;
        connection.uncork();
      });
    }
    return write(...given);
  };
  return connection;
}
