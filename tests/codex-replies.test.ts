import { testReplies } from './support/replies.ts';

testReplies('ChatGPT');
