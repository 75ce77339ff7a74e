/*
 * Chooses the wording about the binding by one flag: how to bind Telegram where that is possible,
 * otherwise where else the user finds the same data.
 */
import { SHOP_BOT_HANDLE, VPN_BOT_LINK } from '../outside';

/** What people read about the binding, where Telegram can be bound and where not. */
export function passportTexts(canBind: boolean) {
  if (canBind) {
    return {
      vpnMeta: 'Telegram не привязан',
      vpnHelp: 'Привяжите Telegram в паспорте – тогда здесь будет ваша подписка из бота.',
      shopNoTelegram: 'Привяжите Telegram в паспорте – здесь появятся покупки.',
      passportHelp:
        'Кнопка открывает бота со ссылкой-кодом. Бот подтверждает код, приложение забирает ответ и дальше показывает из ботов подписку, покупки и статистику. Токены ботов в приложение не попадают.',
    };
  }
  // Without a shop bot's handle shopNoTelegram has no sentence, so whoever shows it must cope with
  // an empty value. The missing relay is named as the reason only where there is a VPN bot to bind
  // through.
  return {
    vpnMeta: 'Подписка и оплата – в боте',
    vpnHelp: 'Срок и линия вашей подписки – в боте, сюда они пока не приходят.',
    shopNoTelegram: SHOP_BOT_HANDLE && `Ваши покупки и заказы – в боте ${SHOP_BOT_HANDLE}.`,
    passportHelp: VPN_BOT_LINK
      ? 'Сервер привязки не подключён, поэтому привязать Telegram пока нельзя. Подписка и покупки – в самих ботах.'
      : 'Привязать Telegram пока нельзя.',
  };
}
