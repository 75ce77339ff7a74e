import { abortable } from '../../common/abortable';
import { createQueues } from '../../common/queues';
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
export type OfferOutcome = 'accepted' | 'refused' | 'interrupted';
type Tell = (sdp: string) => Promise<void>;

class OwnOffer {
  readonly outcome: Promise<OfferOutcome>;
  until = performance.now() + PATIENCE_MS;
  end: (outcome: OfferOutcome) => void = () => {};

  constructor(
    readonly topic: Topic,
    readonly sdp: string,
  ) {
    this.outcome = new Promise((resolve) => {
      this.end = resolve;
    });
  }
}

/**
 * The offers and answers of both sides about one connection, one step after another. An own offer
 * changes nothing before it is answered, and gives way to whatever comes next: whoever takes back
 * an offer that already holds may hear nothing more on that connection.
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
      // Whoever still looks for another path has found that the first attempt leads nowhere.
      if (this.own && !(topic === 'path' && this.own.topic === 'path')) return null;
      const offer = new OwnOffer(topic, await make());
      this.own?.end('interrupted');
      this.own = offer;
      // The answer may be here before the acknowledgement, so the next step doesn't wait for that.
      return { offer, told: tell(offer.sdp) };
    });
    if (!made) {
      await this.settled();
      return this.offer(topic, make, tell);
    }
    const { offer, told } = made;
    try {
      // Over a line that has died no acknowledgement comes, and the other side's own offer may be here first.
      await Promise.race([told, offer.outcome]);
      // Only now can the other side answer it.
      offer.until = performance.now() + PATIENCE_MS;
    } catch (error) {
      this.withdraw(topic, offer);
      throw error;
    }
    return offer;
  }

  /** The offer was refused, or nobody waits for its answer any more. */
  withdraw(topic: Topic, offer = this.own): void {
    if (!offer || offer !== this.own || offer.topic !== topic) return;
    this.own = null;
    offer.end('refused');
  }

  /** Answers the other side's offer. False when both have offered, and the own one counts. */
  async takeOffer(read: () => string, tell: Tell, beforeAnswer = () => {}): Promise<boolean> {
    const answer = await this.step(async () => {
      const { own, engine } = this;
      if (own && this.role === 'initiator' && performance.now() < own.until) return null;
      this.own = null;
      try {
        await engine.setRemoteDescription({ type: 'offer', sdp: read() });
        beforeAnswer();
        return { told: tell(await engine.createAnswer()) };
      } catch (error) {
        if (engine.pc.signalingState === 'have-remote-offer') {
          await engine.pc.setRemoteDescription({ type: 'rollback' });
        }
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
      const isMeant = ufrag === undefined || ufrag === sdpIceCredentials(own?.sdp ?? '').ufrag;
      if (own?.topic !== topic || !isMeant) return;
      this.own = null;
      try {
        const sdp = read(own.sdp);
        const offer = { type: 'offer', sdp: own.sdp } as const;
        // The first one holds already, because its addresses had to be found.
        if (topic !== 'session') await engine.pc.setLocalDescription(offer);
        await engine.setRemoteDescription({ type: 'answer', sdp });
        own.end('accepted');
      } catch (error) {
        own.end('refused');
        throw error;
      }
    });
  }

  private async settled(): Promise<void> {
    const { own } = this;
    if (!own) return;
    const withdraw = () => this.withdraw(own.topic, own);
    const timer = setTimeout(withdraw, own.until - performance.now());
    await own.outcome;
    clearTimeout(timer);
  }

  private step<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.steps.run('step', () => abortable(work(), AbortSignal.timeout(STEP_LIMIT_MS)));
  }
}
