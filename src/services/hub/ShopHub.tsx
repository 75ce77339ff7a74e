/*
 * Shows what kinds of goods the shop has, what its bot reports of the user's orders, and the ways
 * out to the bot and to support. The passport decides the text about orders and whether the bot's
 * summary appears. The bot's link and the support chat's address each switch their own parts of
 * the page on, so either may be empty.
 */
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { openOutside } from '../../kit/open-outside';
import { SUPPORT_CHAT_URL } from '../../platform/build';
import { Icon } from '../../visuals/icons';
import { SHOP_BOT_HANDLE, SHOP_BOT_LINK } from '../outside';
import { BotSummary } from './BotSummary';
import { PAY_IN_BOT_TEXT } from './texts';
import { type Passport, usePassport } from './use-passport';
import '../page.css';
import './ShopHub.css';

/**
 * Each text is also its React key, so no two may be the same.
 */
const SHOP_GOODS_KINDS = [
  'Ключи игр',
  'Пополнение',
  'Аккаунты',
  'Предметы',
  'Услуги',
  'Гифт-карты',
  'Подписки',
  'Софт',
];

/** What the shop's bot sells. */
export function ShopHub() {
  const passport = usePassport('shop');
  // An empty text leaves out the whole card.
  const orders = explainOrders(passport);
  return (
    <div className="service-page shop">
      {orders && (
        <p className="service-card shop-orders">
          <Icon name="bag" size={28} />
          <span>{orders}</span>
        </p>
      )}
      {passport.summary && <BotSummary summary={passport.summary} />}
      <h3>Что бывает{SHOP_BOT_LINK && ' в боте'}</h3>
      <ul className="shop-goods">
        {SHOP_GOODS_KINDS.map((kind) => (
          <li key={kind}>{kind}</li>
        ))}
      </ul>
      {SHOP_BOT_LINK && (
        <p className="service-lead">
          Покупка и оплата – в боте{' '}
          <HelpPopover title="Почему оплата в боте" support>
            <p>{PAY_IN_BOT_TEXT}</p>
          </HelpPopover>
        </p>
      )}
      <div className="service-actions">
        {SHOP_BOT_LINK && (
          <Button kind="primary" onClick={() => openOutside(SHOP_BOT_LINK)}>
            Магазин
          </Button>
        )}
        {SUPPORT_CHAT_URL && (
          <Button onClick={() => openOutside(SUPPORT_CHAT_URL)}>Поддержка</Button>
        )}
      </div>
    </div>
  );
}

/**
 * Without a Telegram name the passport's own text stands alone. With one, the name comes first and
 * the second sentence depends on whether the bot has reported.
 */
function explainOrders({ handle, summary, texts }: Passport): string {
  if (!handle) return texts.shopNoTelegram;
  const orders = summary
    ? `Покупки – по данным бота ${SHOP_BOT_HANDLE}`.trimEnd()
    : 'Бот ещё не отдал заказы в этот профиль. Чужие чеки не рисуем';
  // The full stop is added here, so neither text for the orders ends in one.
  return `Telegram @${handle}. ${orders}.`;
}
