/*
 * Shows the VPN's lines with prices for the chosen period, along with what its bot reports of the
 * user. The period's label is the only state: it finds the period, and each card works out its own
 * price from that and the line. The passport feeds the subscription line and its help, and the
 * bot's summary if there is one. Buying happens elsewhere, so the buttons just open the bot or the
 * site, each only where its link is set.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { Choice } from '../../kit/Choice';
import { HelpPopover } from '../../kit/HelpPopover';
import { openOutside } from '../../kit/open-outside';
import { formatRubles } from '../formats';
import { VPN_BOT_LINK, VPN_SITE_PAGE } from '../outside';
import { BotSummary } from './BotSummary';
import { PAY_IN_BOT_TEXT } from './texts';
import { type Passport, usePassport } from './use-passport';
import {
  VPN_FACTS,
  VPN_HEADLINE_STATS,
  VPN_LEAD_TEXTS,
  VPN_LINES,
  VPN_PERIODS,
  type VpnLine,
  type VpnPeriod,
  vpnPrice,
} from './vpn-catalogue';
import '../page.css';
import './VpnHub.css';

/**
 * The label doubles as the id, so labels must be unique.
 */
const PERIODS = VPN_PERIODS.map(({ label, hint }) => ({ id: label, name: label, note: hint }));

/** The VPN's lines and prices; it is sold in its bot. */
export function VpnHub() {
  const passport = usePassport('vpn');
  // Has to match a label in VPN_PERIODS letter by letter; otherwise no option is selected at
  // first.
  const [label, setLabel] = useState('1 месяц');
  // An unknown label finds nothing, and then the page shows no line cards rather than wrong
  // prices.
  const period = VPN_PERIODS.find((one) => one.label === label);
  return (
    <div className="service-page vpn">
      <section className="service-card vpn-head">
        <div className="vpn-orbit" aria-hidden="true" />
        <p className="service-kicker">{VPN_LINES.map(({ name }) => name).join(' · ')}</p>
        <h3>{VPN_LEAD_TEXTS.leadStrong}</h3>
        <Subscription {...passport} />
        <ul>
          {VPN_HEADLINE_STATS.map((stat) => (
            <li key={stat.label}>
              <b>{stat.value}</b> {stat.label}
            </li>
          ))}
        </ul>
      </section>
      {passport.summary && <BotSummary summary={passport.summary} />}
      <Choice label="Срок подписки" options={PERIODS} value={label} onChange={setLabel} />
      <div className="vpn-lines">
        {period && VPN_LINES.map((line) => <LineCard key={line.id} line={line} period={period} />)}
      </div>
      <div className="service-actions">
        {VPN_BOT_LINK && (
          <Button kind="primary" onClick={() => openOutside(VPN_BOT_LINK)}>
            Оформить в боте
          </Button>
        )}
        {VPN_SITE_PAGE && (
          <Button onClick={() => openOutside(VPN_SITE_PAGE)}>Страница линий</Button>
        )}
      </div>
      <h3>{VPN_LEAD_TEXTS.manifesto}</h3>
      <div className="vpn-facts">
        {VPN_FACTS.map(({ kicker, value, title, text }) => (
          <article key={kicker} className="service-card">
            <small>{kicker}</small>
            <b>{value}</b>
            <p>
              <strong>{title}</strong> {text}
            </p>
          </article>
        ))}
      </div>
    </div>
  );
}

/**
 * The bound name takes precedence; without one, a general text from the passport stands in its
 * place. The trial and the payment are mentioned only if there is a bot to go to.
 */
function Subscription({ handle, summary, texts }: Passport) {
  // Then nothing leads to a subscription.
  if (!handle && !VPN_BOT_LINK) return null;
  return (
    <p className="vpn-subscription">
      {handle ? `Telegram @${handle}` : texts.vpnMeta}{' '}
      <HelpPopover title="Подписка и оплата" support>
        <p>{explainSubscription({ handle, summary, texts })}</p>
        {VPN_BOT_LINK && (
          <p>
            {VPN_LEAD_TEXTS.trialDays}. {PAY_IN_BOT_TEXT}
          </p>
        )}
      </HelpPopover>
    </p>
  );
}

/**
 * Three cases: no bound name, a bound name with a report from the bot, and a bound name without
 * one. The last says outright that the page is a catalogue, so that nobody takes the prices below
 * for the state of their own subscription.
 */
function explainSubscription({ handle, summary, texts }: Passport): string {
  if (!handle) return texts.vpnHelp;
  return summary
    ? 'Подписка – по данным бота.'
    : 'Бот ещё не прислал срок и линию: ниже каталог, а не статус подключения.';
}

function LineCard({ line, period }: { line: VpnLine; period: VpnPeriod }) {
  // Истрена for three months costs 271 × 3 × 0.93 = 756.09, shown as 756 with 252 a month. For a
  // single month both numbers are equal, so the card prints just the total.
  const { total, perMonth } = vpnPrice(line.monthlyRub, period.months, period.discount);
  return (
    <article className={line.recommended ? 'service-card recommended' : 'service-card'}>
      <small>{line.level}</small>
      {line.recommended && <span className="vpn-badge">Рекомендуем</span>}
      <h4>
        {line.name} · {line.titleRu}
      </h4>
      <blockquote>
        {line.quote}
        <cite>{line.cite}</cite>
      </blockquote>
      <p>{line.blurb}</p>
      <p className="vpn-room">
        {line.devices} устр. · до {line.trafficGbPerDay} ГБ в день
      </p>
      <ul>
        {line.features.map((feature) => (
          <li key={feature}>{feature}</li>
        ))}
      </ul>
      <p className="vpn-price">
        <b>{formatRubles(total)}</b>
        {period.months > 1 ? ` · ${formatRubles(perMonth)} в месяц` : ' в месяц'}
      </p>
    </article>
  );
}
