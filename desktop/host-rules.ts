/** Where a connection goes instead. */
export interface Place {
  host: string;
  port: number;
}

/**
 * Reads what Chromium's --host-resolver-rules says: "MAP pattern replacement" and "EXCLUDE
 * pattern", separated by commas. The first rule that fits decides.
 */
export function createHostRules(rules: string) {
  const list = rules.split(',').map((rule) => rule.trim().split(/\s+/));
  const excluded = list.filter(([kind]) => kind?.toUpperCase() === 'EXCLUDE');
  const mapped = list.filter(([kind]) => kind?.toUpperCase() === 'MAP');

  return function place(host: string, port: number): Place {
    if (excluded.some(([, pattern]) => fits(pattern, host))) return { host, port };
    const [, , replacement] =
      mapped.find(([, pattern]) => fits(pattern, host) || fits(pattern, `${host}:${port}`)) ?? [];
    if (!replacement) return { host, port };
    if (replacement.toUpperCase() === '~NOTFOUND') throw new Error('net::ERR_NAME_NOT_RESOLVED');
    const { hostname, port: newPort } = new URL(`http://${replacement}`);
    return { host: hostname.replace(/^\[(.*)\]$/, '$1'), port: Number(newPort) || port };
  };
}

/** "*" stands for any text, "?" for one character. */
function fits(pattern = '', text: string): boolean {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replace(/\*/g, '.*')
    .replace(/\?/g, '.');
  return new RegExp(`^${source}$`, 'i').test(text);
}
