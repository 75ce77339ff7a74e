import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const OWN_MODULES = fileURLToPath(new URL('./modules', import.meta.url));
const DEBIAN_MODULES = '/usr/lib/prosody/modules';

/** Nothing is slow, and nothing is ever forgotten. */
const GENEROUS = `
archive_expires_after = "never"
muc_log_expires_after = "never"
-- A fuller archive would lose its beginning, and each further message would write all of it anew.
storage_archive_item_limit = 1000000
http_file_share_expires_after = 10 * 365 * 24 * 60 * 60
http_file_share_daily_quota = 1024 * 1024 * 1024 * 1024
-- After each read it rests for a millisecond: with the usual 4 KB a film would take minutes.
network_default_read_size = 262144
`;

/**
 * As the servers that families have: texts and files go after a week, and ten files of the largest
 * size fill a day's share. Prosody does so where nothing is said.
 */
const FRUGAL = `
disable_sasl_mechanisms = { "PLAIN" }
restrict_room_creation = "local"
muc_room_default_persistent = true
muc_room_default_allow_member_invites = true
`;

/** The configuration of one run. All values come from this folder's own code. */
export function prosodyConfig({
  folder,
  domain,
  ports,
  certificate,
  controlToken,
  turnSecret,
  masterPassword,
  isFrugal,
  without = [],
  maxFileBytes = isFrugal ? 100 * 2 ** 20 : 2 ** 31,
}) {
  const isWanted = (name) => !without.includes(name);
  const modules = [
    ...['disco', 'roster', 'tls', 'ping', 'version', 'time', 'http', 'smacks'],
    ...['csi_simple', 'carbons', 'mam', 'pep', 'bookmarks', 'private', 'vcard_legacy', 'blocklist'],
    // Without the usual way to log in, the server offers something that no client of ours knows.
    isWanted('saslauth') ? 'saslauth' : 'register_ibr',
    ...(isFrugal ? ['limits'] : []),
    ...(turnSecret ? ['turn_external'] : []),
    ...(existsSync(`${DEBIAN_MODULES}/mod_cloud_notify`) ? ['cloud_notify'] : []),
  ];
  const groupModules = ['muc_mam', ...(masterPassword ? ['space_head'] : [])];
  if (existsSync(`${DEBIAN_MODULES}/mod_muc_moderation`)) groupModules.push('muc_moderation');
  return `
-- Written at every start; changes here are lost.
run_as_root = true
pidfile = ${lua(`${folder}/prosody.pid`)}
data_path = ${lua(`${folder}/data`)}
plugin_paths = { ${lua(OWN_MODULES)} }
log = { info = ${lua(`${folder}/prosody.log`)} }

interfaces = { "127.0.0.1" }
http_interfaces = { "127.0.0.1" }
certificates = ${lua(folder)}
c2s_ports = {}
s2s_ports = {}
http_ports = { ${ports.http} }
https_ports = { ${ports.https} }
https_certificate = ${lua(certificate.cert)}
https_ssl = { certificate = ${lua(certificate.cert)}, key = ${lua(certificate.key)} }
modules_disabled = { "s2s" }
modules_enabled = { ${list(modules.filter(isWanted))} }
allow_registration = true

authentication = "internal_hashed"
-- The link that tests cut and record ends the encryption itself and speaks plainly to this machine.
consider_websocket_secure = ${isWanted('consider_websocket_secure')}
smacks_hibernation_time = 300
${isFrugal ? FRUGAL : GENEROUS}
${turnSecret ? turnOptions(domain, ports.turn, turnSecret) : ''}
VirtualHost ${lua(domain)}
  -- Enabled for all, "websocket" would answer under any name, and so any page of a browser on this machine.
  modules_enabled = { "household_control", "websocket" }
  household_control_token = ${lua(controlToken)}
  http_host = ${lua(domain)}
  disco_items = { { ${lua(`groups.${domain}`)}, "Groups" }, { ${lua(`share.${domain}`)}, "Files" } }

Component ${lua(`groups.${domain}`)} "muc"
  enabled = ${isWanted('muc')}
  modules_enabled = { ${list(groupModules.filter(isWanted))} }
  muc_log_by_default = true
  ${masterPassword ? `space_master_password = ${lua(masterPassword)}` : ''}
  max_history_messages = 20

Component ${lua(`share.${domain}`)} "http_file_share"
  enabled = ${isWanted('http_file_share')}
  http_external_url = ${lua(`https://share.${domain}:${ports.https}/`)}
  http_file_share_size_limit = ${maxFileBytes}
`;
}

function turnOptions(domain, port, secret) {
  return `
turn_external_host = ${lua(domain)}
turn_external_port = ${port}
turn_external_tcp = true
turn_external_secret = ${lua(secret)}
`;
}

function list(names) {
  return names.map(lua).join(', ');
}

function lua(text) {
  return JSON.stringify(text);
}
