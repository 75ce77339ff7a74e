import { request } from 'node:http';

/** Calls one action of modules/mod_household_control.lua and returns its result. */
export function callControl({ http, domain }, token, action, details) {
  return new Promise((resolve, reject) => {
    const body = JSON.stringify({ ...details, action });
    const call = request(
      {
        host: '127.0.0.1',
        port: http,
        path: '/household-control',
        method: 'POST',
        agent: false,
        timeout: 10_000,
        headers: {
          host: domain,
          authorization: `Bearer ${token}`,
          'content-type': 'application/json',
          'content-length': Buffer.byteLength(body),
        },
      },
      async (response) => {
        let text = '';
        for await (const chunk of response.setEncoding('utf8')) text += chunk;
        if (response.statusCode !== 200) {
          reject(new Error(`${action}: the server answered ${response.statusCode}`));
          return;
        }
        const answer = JSON.parse(text);
        if (answer.ok) resolve(answer.result);
        else reject(new Error(`${action}: ${answer.error}`));
      },
    );
    call.on('timeout', () => call.destroy(new Error(`${action}: no answer`)));
    call.on('error', reject);
    call.end(body);
  });
}
