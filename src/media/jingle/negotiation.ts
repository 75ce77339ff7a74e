import { abortable } from '../../common/abortable';
import { createQueues } from '../../common/queues';
import { appLog } from '../../platform/log';
import type { MediaEngine } from '../peer/engine';
import { sdpIceCredentials } from './credentials';
import type { JingleRole } from './directions';

/** Nothing that the browser does here takes nearly as long. */
const STEP_LIMIT_MS = 10_000;
/** So long an offer may wait for its answer and keep others out. */
const PATIENCE_MS = 6_000;

/** What is offered: the whole connection, another path for it, or room for one section more. */
type Topic = 'session' | 'path' | 'room';
/** "interrupted": something else came first, and it may be offered again. */
type Outcome = 'accepted' | 'refused' | 'interrupted';
type Tell = (sdp: string) => Promise<void>;

class OwnOffer {
  readonly outcome: Promise<Outcome>;
  readonly until = performance.now() + PATIENCE_MS;
  end: (outcome: Outcome) => void = () => {};

  constructor(
    readonly topic: Topic,
    readonly ufrag: string,
  ) {
    this.outcome = new Promise((resolve) => {
      this.end = resolve;
    });
  }
}

/**
 * The offers and answers of both sides about one connection, one step after another. An own offer
 * that nobody answers gives way to whatever comes next.
 */
export class Negotiation {
  private readonly steps = createQueues();
  private own: OwnOffer | null = null;

  constructor(
    private readonly engine: MediaEngine,
    private readonly role: JingleRole,
  ) {}

  /** Resolves once the other side has the offer; its outcome follows. */
  async offer(topic: Topic, make: () => Promise<string>, tell: Tell): Promise<OwnOffer> {
    const made = await this.step(async () => {
      // Only a search for another path is worth more than an answer that may come.
      if (this.own && topic !== 'path') return null;
      const sdp = await make();
      this.own?.end('interrupted');
      const offer = new OwnOffer(topic, sdpIceCredentials(sdp).ufrag);
      this.own = offer;
      // The answer may be here before the acknowledgement, so the next step doesn't wait for that.
      return { offer, told: tell(sdp) };
    });
    if (!made) {
      await this.settled();
      return this.offer(topic, make, tell);
    }
    const { offer, told } = made;
    try {
      await told;
    } catch (error) {
      await this.withdraw(topic, offer);
      throw error;
    }
    return offer;
  }

  /** The offer was refused, or its answer isn't needed any more. */
  async withdraw(topic: Topic, offer = this.own): Promise<void> {
    const withdrawn = this.step(async () => {
      if (!offer || offer !== this.own || offer.topic !== topic) return;
      try {
        await this.rollBack();
      } finally {
        offer.end('refused');
      }
    });
    await withdrawn.catch((error) => appLog.warn('webrtc', 'offer not withdrawn', error));
  }

  /** Answers the other side's offer. False when both have offered, and the own one counts. */
  async takeOffer(read: () => string, tell: Tell, beforeAnswer = () => {}): Promise<boolean> {
    const answer = await this.step(async () => {
      const { own } = this;
      if (own && this.role === 'initiator' && performance.now() < own.until) return null;
      try {
        await this.rollBack();
        await this.engine.setRemoteDescription({ type: 'offer', sdp: read() });
        beforeAnswer();
        return { told: tell(await this.engine.createAnswer()) };
      } catch (error) {
        await this.rollBack();
        throw error;
      } finally {
        own?.end('interrupted');
      }
    });
    await answer?.told;
    return answer !== null;
  }

  /** Without `ufrag`, which older clients don't repeat, it counts as the newest offer's answer. */
  takeAnswer(topic: Topic, read: (offer: string) => string, ufrag?: string): Promise<void> {
    return this.step(async () => {
      const { own, engine } = this;
      if (own?.topic !== topic || (ufrag ?? own.ufrag) !== own.ufrag) return;
      try {
        const sdp = read(engine.pc.localDescription?.sdp ?? '');
        await engine.setRemoteDescription({ type: 'answer', sdp });
        this.own = null;
        own.end('accepted');
      } catch (error) {
        await this.rollBack();
        own.end('refused');
        throw error;
      }
    });
  }

  private async settled(): Promise<void> {
    const { own } = this;
    if (!own) return;
    const withdraw = () => void this.withdraw(own.topic, own);
    const timer = setTimeout(withdraw, own.until - performance.now());
    await own.outcome;
    clearTimeout(timer);
  }

  private async rollBack(): Promise<void> {
    this.own = null;
    const { pc } = this.engine;
    const back = { type: 'rollback' } as const;
    if (pc.signalingState === 'have-local-offer') await pc.setLocalDescription(back);
    if (pc.signalingState === 'have-remote-offer') await pc.setRemoteDescription(back);
  }

  private step<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.steps.run('step', () => abortable(work(), AbortSignal.timeout(STEP_LIMIT_MS)));
  }
}
