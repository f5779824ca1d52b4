import { leadNames, type Names } from '../../stand-ins/website-server/index.ts';

/**
 * Where the example world's names lead in the test's own process, in which the cloud of a test runs. That process tries
 * many files: whoever plays a name last is found by it.
 */
export const names: Names = {};
leadNames(() => names);
