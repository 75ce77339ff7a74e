import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { openOutside } from '../../kit/open-outside';
import { SUPPORT_CHAT_URL } from '../../platform/build';
import { Icon } from '../../visuals/icons';
import { SHOP_BOT_HANDLE, SHOP_BOT_LINK } from '../outside';
import { PAY_IN_BOT_TEXT } from './texts';
import '../page.css';
import './ShopHub.css';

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
  return (
    <div className="service-page shop">
      {SHOP_BOT_LINK && (
        <p className="service-card shop-orders">
          <Icon name="bag" size={28} />
          <span>Ваши покупки и заказы – в боте {SHOP_BOT_HANDLE}.</span>
        </p>
      )}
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
        {SUPPORT_CHAT_URL && <Button onClick={() => openOutside(SUPPORT_CHAT_URL)}>Ирла</Button>}
      </div>
    </div>
  );
}
