/** The application's version, the same on every platform. */
export { version as APPLICATION_VERSION } from '../../package.json';
