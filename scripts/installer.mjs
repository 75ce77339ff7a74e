// `npm run installer`: the installer for Windows and what its update server has to offer.
import { spawnSync } from 'node:child_process';
import { createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installPackages } from './packages.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const OUTPUT = join(ROOT, 'dist-installer');
/** Only who builds installers needs it, so it isn't among the project's packages. */
const BUILDER = 'electron-builder@26.18.1';

process.chdir(ROOT);
installPackages();
const { dump, load } = await import('js-yaml');
const { loadEnv } = await import('vite');
const { buildApp } = await import('./build.mjs');
const { signRelease } = await import('./sign-release.mjs');

const { VITE_UPDATE_HOST, UPDATE_KEY_FILE } = loadEnv('production', ROOT, ['VITE_', 'UPDATE_']);
const publisherKey = VITE_UPDATE_HOST && UPDATE_KEY_FILE ? openKey(UPDATE_KEY_FILE) : null;
if (publisherKey) {
  const publicKey = createPublicKey(publisherKey).export({ format: 'der', type: 'spki' });
  process.env.VITE_UPDATE_HOST = VITE_UPDATE_HOST;
  process.env.VITE_UPDATE_KEY = publicKey.toString('base64');
} else {
  console.log('Without VITE_UPDATE_HOST and UPDATE_KEY_FILE it will never look for updates.');
}

for (const folder of ['dist-host', 'dist-installer'])
  rmSync(join(ROOT, folder), { recursive: true, force: true });
await buildApp();
const settings = ['--win', '--x64', '--publish=never', '--config=scripts/installer.config.mjs'];
const { status } = spawnSync('npx', ['--yes', BUILDER, ...settings], {
  stdio: 'inherit',
  shell: process.platform === 'win32',
});
if (status !== 0) process.exit(status ?? 1);

if (publisherKey) {
  const feed = join(OUTPUT, 'latest.yml');
  const release = signRelease(load(readFileSync(feed, 'utf8')), publisherKey);
  writeFileSync(feed, dump(release, { lineWidth: -1 }));
  console.log(`Copy ${OUTPUT}/latest.yml and Orvanta-* to https://${VITE_UPDATE_HOST}/desktop/`);
}

/** The first installer makes it. Installed copies take updates only from whoever has it. */
function openKey(file) {
  if (!existsSync(file)) {
    const { privateKey } = generateKeyPairSync('ed25519');
    writeFileSync(file, privateKey.export({ format: 'pem', type: 'pkcs8' }), { mode: 0o600 });
    console.log(`The key for your updates is new. Keep ${file}, and keep it secret.`);
  }
  return createPrivateKey(readFileSync(file));
}
