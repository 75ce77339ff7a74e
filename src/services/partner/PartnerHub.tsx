/*
 * Shows a partner's balance, rank, link and earnings, and recalculates the earnings for the period
 * that the reader picks. The period is the only state: from it and the cabinet, partnerPeriodStats
 * makes the figures that the head, the sparkline and the folds share, so they agree with each
 * other. Rank and balance come straight from the cabinet and don't depend on the period. One
 * badge, made at the top and handed down, marks the sections as an example unless the cabinet is
 * live.
 */
import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/Button';
import { Choice } from '../../kit/Choice';
import { CopyButton } from '../../kit/CopyButton';
import { HelpPopover } from '../../kit/HelpPopover';
import { openOutside } from '../../kit/open-outside';
import { ServiceScene } from '../../visuals/scenes/ServiceScene';
import { formatInteger, formatLongDate, formatPercent, formatRubles } from '../formats';
import { VPN_BOT_LINK } from '../outside';
import { EXAMPLE_CABINET, type PartnerCabinet, type PartnerShare, referralShare } from './cabinet';
import { PartnerSparkline, RankOrbit } from './charts';
import { PARTNER_PERIODS, type PartnerPeriodStats, partnerPeriodStats } from './stats';
import {
  PARTNER_MODELS,
  PARTNER_RANKS,
  type PartnerModel,
  type PartnerRank,
  partnerModelFor,
  partnerModelLabel,
  partnerServiceStatus,
  partnerServiceTitle,
  rankProgress,
} from './terms';
import portrait from './vastrel.webp';
import '../page.css';
import './PartnerHub.css';

/**
 * The ids are strings because the period is kept as one and turned back with Number() for the
 * statistics: 7 becomes { id: '7', name: '7 дней' }.
 */
const PERIODS = PARTNER_PERIODS.map((days) => ({ id: String(days), name: `${days} дней` }));

/** A partner's cabinet: until the programme has a server, an example that says so everywhere. */
export function PartnerHub({ cabinet = EXAMPLE_CABINET }: { cabinet?: PartnerCabinet }) {
  // Must be one of the ids in PERIODS. It equals the example's own period, so the example opens
  // with its figures unscaled.
  const [period, setPeriod] = useState('30');
  const stats = partnerPeriodStats(cabinet, Number(period));
  const { current } = rankProgress(cabinet.paidFirstLevelReferrals);
  // For a live cabinet this is false, which React renders as nothing, so the places that take the
  // badge need no check of their own.
  const badge = cabinet.origin !== 'live' && <span className="partner-example">Пример</span>;
  // Campaign codes, service ids and payout dates serve as React keys below, so each must be unique
  // within its list. The untagged remainder is put after the campaigns as one more row, which
  // makes the rows add up to the totals.
  return (
    <div className="service-page partner">
      <PartnerHead cabinet={cabinet} stats={stats} badge={badge} />
      <Choice label="Период" options={PERIODS} value={period} onChange={setPeriod} />
      <section className="service-card">
        <h3>
          {badge} За {period} дн.
        </h3>
        <PartnerSparkline values={stats.dailyEarningsRub} />
        <dl className="partner-figures">
          <Figure name="Переходы" value={formatInteger(stats.totals.clicks)} />
          <Figure name="Регистрации" value={formatInteger(stats.totals.registrations)} />
          <Figure name="Оплаты" value={formatInteger(stats.totals.paidOrders)} />
          <Figure name="Начислено" value={formatRubles(stats.totals.earnedRub)} />
        </dl>
      </section>
      <Fold title="Сервисы" badge={badge} isOpen>
        <ServiceRows services={stats.services} rank={current} />
      </Fold>
      <Fold title="Кампании" badge={badge}>
        {[...stats.campaigns, stats.untagged].map(({ code, name, ...campaign }) => (
          <Row key={code} name={name} amount={formatRubles(campaign.earnedRub)}>
            {formatInteger(campaign.clicks)} перех. · {formatInteger(campaign.paidOrders)} оплат
          </Row>
        ))}
      </Fold>
      <Fold title="Выплаты" badge={badge}>
        {cabinet.payouts.map(({ date, amountRub, method, status }) => (
          <Row key={date} name={formatRubles(amountRub)} amount={formatLongDate(date)}>
            {method} · {status === 'paid' ? 'выплачено' : 'в обработке'}
          </Row>
        ))}
      </Fold>
    </div>
  );
}

interface PartnerHeadProps {
  cabinet: PartnerCabinet;
  stats: PartnerPeriodStats;
  /**
   * Either the example mark or false for a live cabinet.
   */
  badge: ReactNode;
}

/**
 * Mixes two sources: the middle sum follows the chosen period, while balance, lifetime earnings
 * and rank are the cabinet's own. In the example, 7 days change 55 200 ₽ to 16 250 ₽ and leave 82
 * 400 ₽ and 186 400 ₽ alone.
 */
function PartnerHead({ cabinet, stats, badge }: PartnerHeadProps) {
  // With 34 paying customers the rank is "Орванта", the ring is 60 % full and 16 are left to
  // "Космос". At the top rank there is no next one, so the line about it is left out.
  const { current, next, percent, remaining } = rankProgress(cabinet.paidFirstLevelReferrals);
  return (
    <section className="service-card partner-head">
      <ServiceScene kind="ledger" />
      <figure>
        <img src={portrait} alt="" width="132" height="132" />
        <blockquote>Дорога окупается, когда по ней идут другие.</blockquote>
        <figcaption>Вастрел, проводник</figcaption>
      </figure>
      <div className="partner-balance">
        <h3>
          {badge} Баланс <ProgrammeHelp isExample={cabinet.origin !== 'live'} />
        </h3>
        <strong>{formatRubles(cabinet.balanceRub)}</strong>
        <p>
          За {stats.periodDays} дн.: {formatRubles(stats.totals.earnedRub)} · всего{' '}
          {formatRubles(cabinet.lifetimeEarnedRub)}
        </p>
      </div>
      <div className="partner-rank">
        <RankOrbit percent={percent} />
        <p>
          Ранг <b>{current.name}</b> · {formatPercent(current.rate)}
          {next && (
            <small>
              до «{next.name}» – ещё {remaining}
            </small>
          )}
        </p>
        <progress aria-label={`Прогресс ранга ${percent}%`} max={100} value={percent} />
      </div>
      <ShareButton share={referralShare(cabinet)} />
      {cabinet.origin !== 'live' && (
        <p className="partner-note">
          Это пример кабинета: цифры не ваши, своей ссылки здесь пока нет.
        </p>
      )}
    </section>
  );
}

/**
 * The help button sits inside the balance heading. Its note on the missing server appears only for
 * an example, and the line about the bot only when the build names that bot.
 */
function ProgrammeHelp({ isExample }: { isExample: boolean }) {
  // Built from the rank table, so a changed rate shows up here without editing the text. The
  // second level's 2 % is written into the sentence itself and has to be changed there.
  const rates = PARTNER_RANKS.map(({ name, rate }) => `${name} ${formatPercent(rate)}`).join(', ');
  return (
    <HelpPopover title="Как работает партнёрка" support>
      <p>
        Сейчас работает только VPN. Ставка зависит от ранга: {rates} с оплат тех, кого вы привели,
        плюс {formatPercent(2)} со второго уровня. Другие сервисы – когда у них появятся цены.
      </p>
      {VPN_BOT_LINK && <p>Своя ссылка и выплаты VPN – в боте VPN, кнопка «Партнёрство».</p>}
      {isExample && (
        <p>Сервер программы ещё не подключён: цифры на этой странице – пример, не ваш баланс.</p>
      )}
    </HelpPopover>
  );
}

/**
 * A live partner with a code gets the link to copy. Everyone else is sent to the VPN bot, with the
 * reason as the button's tooltip, or sees no button at all when the build names no bot.
 */
function ShareButton({ share }: { share: PartnerShare }) {
  if (share.kind === 'copy') {
    return (
      <div className="partner-share">
        <CopyButton
          kind="primary"
          name="Скопировать ссылку"
          doneName="Ссылка скопирована"
          getText={() => share.link}
        />
        <span>{share.link}</span>
      </div>
    );
  }
  if (!VPN_BOT_LINK) return null;
  return (
    <div className="partner-share">
      <Button kind="primary" title={share.reason} onClick={() => openOutside(VPN_BOT_LINK)}>
        Ссылка VPN – в боте
      </Button>
    </div>
  );
}

/**
 * Lists first the services that have figures in the cabinet, then the remaining models with a dash
 * for the amount, so that a reader sees the whole programme without any service twice.
 */
function ServiceRows({
  services,
  rank,
}: {
  services: PartnerPeriodStats['services'];
  rank: PartnerRank;
}) {
  // A service without a model keeps its row and its amount but gets no label. A model that isn't
  // live yet is marked "скоро", even if the example has earnings for it, as with "SOS компаниям".
  const labelOf = (model: PartnerModel | undefined) => {
    if (!model) return '';
    const label = partnerModelLabel(model, rank);
    return partnerServiceStatus(model) === 'live' ? label : `${label} · скоро`;
  };
  // Compared by serviceId, the key that cabinet entries and models share. The label of these rows
  // comes without "скоро", because it already tells the state: "программа не запущена" for Link.
  const others = PARTNER_MODELS.filter(
    (model) => !services.some(({ serviceId }) => serviceId === model.serviceId),
  );
  return (
    <>
      {services.map(({ serviceId, earnedRub }) => (
        <Row key={serviceId} name={partnerServiceTitle(serviceId)} amount={formatRubles(earnedRub)}>
          {labelOf(partnerModelFor(serviceId))}
        </Row>
      ))}
      {others.map((model) => (
        <Row key={model.serviceId} name={partnerServiceTitle(model.serviceId)} amount="–">
          {partnerModelLabel(model, rank)}
        </Row>
      ))}
    </>
  );
}

interface FoldProps {
  title: string;
  badge: ReactNode;
  isOpen?: boolean;
  children: ReactNode;
}

/**
 * The browser opens and closes a details element by itself, and React writes the attribute only
 * when isOpen changes. So isOpen is just the state at the start, and picking another period
 * doesn't close what the reader has opened. The children go into a list and must be list items,
 * such as Row.
 */
function Fold({ title, badge, isOpen = false, children }: FoldProps) {
  return (
    <details className="service-card partner-fold" open={isOpen}>
      <summary>
        {title} {badge}
      </summary>
      <ul>{children}</ul>
    </details>
  );
}

/**
 * An item for the list in Fold: name, details in small print, and the amount. The amount arrives
 * as ready text, since some rows put a date or a dash there.
 */
function Row({ name, amount, children }: { name: string; amount: string; children: ReactNode }) {
  return (
    <li>
      <b>{name}</b>
      <small>{children}</small>
      <span>{amount}</span>
    </li>
  );
}

/**
 * A term with its value, valid only inside a dl. The div keeps the two together as one cell.
 */
function Figure({ name, value }: { name: string; value: string }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd>{value}</dd>
    </div>
  );
}
