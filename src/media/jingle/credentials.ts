import { parse } from 'sdp-transform';
import { NS, type XmlElement } from '../../chats/stanza';

export interface IceCredentials {
  ufrag: string;
  pwd: string;
}

/** Those of the first section, which all sections share. */
export function sdpIceCredentials(sdp: string): IceCredentials {
  const session = parse(sdp);
  const [first] = session.media;
  return {
    ufrag: first?.iceUfrag ?? session.iceUfrag ?? '',
    pwd: first?.icePwd ?? session.icePwd ?? '',
  };
}

export function iceTransport(content: XmlElement): XmlElement | undefined {
  return content.getChild('transport', NS.JINGLE_ICE_UDP);
}

/** The one that tells of the path: the others say that they share it. */
export function pathTransport(jingle: XmlElement): XmlElement | undefined {
  return jingle
    .getChildren('content')
    .map(iceTransport)
    .find((transport) => transport?.attrs.ufrag);
}
