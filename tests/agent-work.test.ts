import { testAgentWork } from './support/agent-work.ts';

testAgentWork('Claude');
