import { serverNow } from '../chats/server-clock';
import { NS, newStanzaId, type XmlElement, xml } from '../chats/stanza';
import { jidDomain } from '../common/jid';
import { omemoManager } from '../omemo/manager';
import type { IqAnswer } from '../session/client';
import { getLocalJid, getXmpp } from '../session/runtime';
import { CallSignalSecurity } from './call-signal-security';
import { CALL_SIGNAL_NS } from './kinds';
import {
  createSealedControls,
  findRoom,
  ownRoomRoute,
  resolveControlSender,
} from './sealed-control';
import { CallSignalSecurityError } from './signal-tree';

export const sealedControls = createSealedControls(omemoManager);

const callSignalSecurity = new CallSignalSecurity({
  localJid: getLocalJid,
  peerIdentity(jid) {
    if (findRoom(jid)) return resolveControlSender(jid);
    return jidDomain(jid) === jidDomain(getLocalJid() ?? '') ? jid : null;
  },
  localRoomRoute: (jid) => ownRoomRoute(findRoom(jid)),
  now: serverNow,
  nonce: () => crypto.randomUUID(),
  supports: supportsSealedCalls,
  encrypt: (peer, text) => omemoManager.encryptMessage(peer, text),
  decrypt: (message) => omemoManager.decryptMessage(message),
});

const sealCallSignal = (iq: XmlElement): Promise<XmlElement> => callSignalSecurity.seal(iq);

export const openCallSignal = (iq: XmlElement): Promise<XmlElement> => callSignalSecurity.open(iq);

/**
 * For a handler that answers later, or with a signal of its own: a `jingle` element leaves sealed.
 * The sender hears nothing until then.
 */
export function deferCallSignalReply(iq: XmlElement, answer: Promise<IqAnswer>): void {
  callSignalSecurity.deferReply(
    iq,
    answer.then((content) => sealAnswer(iq, content)),
  );
}

async function sealAnswer({ attrs }: XmlElement, answer: IqAnswer): Promise<IqAnswer> {
  if (typeof answer !== 'object' || answer.is('error')) return answer;
  const sealed = await sealCallSignal(
    xml('iq', { type: 'result', to: attrs.from, id: attrs.id }, answer),
  );
  return sealed.getChild('call', CALL_SIGNAL_NS);
}

export const callSignalReply = (iq: XmlElement): Promise<IqAnswer> => callSignalSecurity.reply(iq);

/** Sends a call signal sealed, and gives the answer as its sender sealed it. */
export async function sendSealedCallIq(iq: XmlElement): Promise<XmlElement> {
  const client = getXmpp();
  if (!client) throw new CallSignalSecurityError(undefined, 'no_line');
  const reply = await client.iqCaller.request(await sealCallSignal(iq));
  if (reply.getChildElements().length === 0) return reply;
  if (!reply.getChild('call', CALL_SIGNAL_NS)) {
    throw new CallSignalSecurityError('Unencrypted call reply rejected');
  }
  // In a room only this says that it answers this very question.
  if (reply.attrs.from !== iq.attrs.to) {
    throw new CallSignalSecurityError('Call reply of somebody else rejected');
  }
  return openCallSignal(reply);
}

/** Asks the very address that the call goes to: for a bare JID the server would answer itself. */
async function supportsSealedCalls(to: string): Promise<boolean> {
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const answer = await getXmpp()?.iqCaller.request(
    xml('iq', { type: 'get', to, id: newStanzaId('scap') }, query),
  );
  const features = answer?.getChild('query', NS.DISCO_INFO)?.getChildren('feature') ?? [];
  return features.some((feature) => feature.attrs.var === CALL_SIGNAL_NS);
}
