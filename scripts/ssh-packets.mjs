const LIMIT = 'const MAX_PACKET_SIZE = 35000;';

/** An SSH client sends a whole command in one packet, and Linux lets that have 128 KB. ssh2 hangs up far below. */
export const sshPackets = () => ({
  name: 'ssh-packets',
  transform(code, id) {
    if (!id.endsWith('/ssh2/lib/protocol/crypto.js')) return;
    if (!code.includes(LIMIT)) throw new Error('ssh2 limits its packets in another way by now.');
    return { code: code.replace(LIMIT, 'const MAX_PACKET_SIZE = 256 * 1024;'), map: null };
  },
});
