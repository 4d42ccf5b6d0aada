// Gives the person's options for Node back to what the app starts. The launcher has kept them from the app's own Node,
// which may be another version than theirs and refuse them. Evaluated before all that reads the environment.
const { TIDEWELL_NODE_OPTIONS: options } = process.env;
delete process.env.TIDEWELL_NODE_OPTIONS;
if (options) process.env.NODE_OPTIONS = options;
