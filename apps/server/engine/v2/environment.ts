// Limits the variables that programs of the second-generation engine get from the server's environment. The agent runs
// commands there, so these variables must hold no credentials of the server and no keys.

const ALLOWED_NAMES = [
  ...["PATH", "HOME", "USER", "LOGNAME", "SHELL", "TMPDIR", "TMP", "TEMP"],
  ...["LANG", "LC_ALL", "LC_CTYPE", "TZ", "TERM", "CI"],
  ...["XDG_CACHE_HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_RUNTIME_DIR"],
  ...["SystemRoot", "SYSTEMROOT", "WINDIR", "COMSPEC", "PATHEXT", "USERPROFILE", "APPDATA", "LOCALAPPDATA"],
  ...["NODE_EXTRA_CA_CERTS", "SSL_CERT_FILE", "SSL_CERT_DIR"],
];

/** Returns the allowed variables. Those in `overrides` replace the server's own. */
export function engineV2Environment(overrides: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  return Object.fromEntries(
    ALLOWED_NAMES.flatMap((name) => {
      const value = overrides[name] ?? process.env[name];
      return value === undefined ? [] : [[name, value]];
    }),
  );
}
