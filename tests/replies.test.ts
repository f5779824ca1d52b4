import { testReplies } from './support/replies.ts';

testReplies('Claude');
