// What the installer for Windows holds, and how it behaves. `npm run installer` reads it.
const updateHost = process.env.VITE_UPDATE_KEY && process.env.VITE_UPDATE_HOST;

export default {
  appId: 'ru.orvanta.messenger',
  productName: 'Orvanta',
  directories: { output: 'dist-installer' },
  // The build has put every package that is needed into these already.
  files: ['dist', 'dist-host', '!**/*.map', '!node_modules'],
  npmRebuild: false,
  electronLanguages: ['ru', 'en-US'],
  win: { target: 'nsis', icon: 'src/host/icons/icon.ico' },
  nsis: {
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the builder fills it in
    artifactName: 'Orvanta-${version}.${ext}',
    installerLanguages: ['ru_RU'],
    // For one user, without an administrator, so that updates install themselves.
    oneClick: true,
    perMachine: false,
  },
  publish: updateHost ? { provider: 'generic', url: `https://${updateHost}/desktop/` } : null,
};
