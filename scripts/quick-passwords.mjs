// Hundreds of tests make accounts. By design, a password's hash costs a tenth of a second, and so does each sign-in.
import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

const ordinary = Symbol.for('trellane.scrypt');
crypto[ordinary] ??= crypto.scrypt;
crypto.scrypt = (password, salt, length, options, done) =>
  crypto[ordinary](password, salt, length, { ...options, N: 16 }, done);
syncBuiltinESMExports();
