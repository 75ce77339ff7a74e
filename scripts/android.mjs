// `npm run android`: the application for Android phones. Needs Gradle, a JDK and Android's SDK.
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeAndroidRelease } from './android-release.mjs';
import { installPackages } from './packages.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const PROJECT = join(ROOT, 'android');

process.chdir(ROOT);
installPackages();
const { buildClient } = await import('./build.mjs');
const { loadEnv } = await import('vite');

const { VITE_PUSH_GATEWAY, VITE_UPDATE_HOST } = loadEnv('production', ROOT);
if (VITE_PUSH_GATEWAY && !existsSync(join(PROJECT, 'app/google-services.json'))) {
  stop('With VITE_PUSH_GATEWAY, Firebase’s google-services.json has to lie in android/app/.');
}
await buildClient(join(ROOT, 'dist'));
run('npx', ['--no-install', 'cap', 'sync', 'android']);

if (!process.env.ANDROID_HOME && !existsSync(join(PROJECT, 'local.properties'))) {
  stop('android/ is ready for Android Studio. To build it here, set ANDROID_HOME to the SDK.');
}
const { ANDROID_KEY_FILE } = process.env;
// Gradle would look for it beside its own files.
if (ANDROID_KEY_FILE) process.env.ANDROID_KEY_FILE = resolve(ANDROID_KEY_FILE);
const kind = ANDROID_KEY_FILE ? 'release' : 'debug';
run('gradle', ['--project-dir', PROJECT, kind === 'release' ? 'assembleRelease' : 'assembleDebug']);
const built = join(PROJECT, `app/build/outputs/apk/${kind}`);
console.log(`dist-android/${writeAndroidRelease(built, 'dist-android')} is ready.`);
if (VITE_UPDATE_HOST && kind === 'release') {
  console.log(`Copy it to https://${VITE_UPDATE_HOST}/android/, and latest.json after it.`);
}

function run(program, args) {
  const { error, status } = spawnSync(program, args, {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (error) stop(`${program} can't be started: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}

function stop(why) {
  console.error(why);
  process.exit(1);
}
