/** The quick row under a message. */
export const QUICK_EMOJIS = ['👍', '❤️', '😂', '😮', '😢', '🔥', '🪐', '💩'] as const;

/** What a double tap on a message gives. */
export const DEFAULT_REACTION = '🪐';

export const REACTION_GROUPS: readonly { title: string; emojis: readonly string[] }[] = [
  group('Часто', '👍 👎 ❤️ 🔥 😂 😮 😢 🙏 👏 🎉 🪐 💩'),
  group(
    'Улыбки',
    '😀 😃 😄 😁 😅 🤣 🙂 😉 😊 😇 🥰 😍 🤩 😘 😗 😋 😛 🤪 🤨 🧐 🤓 😎 🥸 🤠 🥳 😏 😌 🤗 🤭 🤫',
  ),
  group(
    'Грусть и злость',
    '🙁 😕 😟 😞 😔 😣 😖 😫 😩 🥺 😭 😤 😠 😡 🤬 😨 😰 😥 😓 🤯 😱 😳 🥵 🥶 😵 🤢 🤮 🤒 🤕 🥱',
  ),
  group('Руки', '👌 🤌 ✌️ 🤞 🫰 🤟 🤘 🤙 👈 👉 👆 👇 ☝️ ✋ 🖐️ 🖖 👋 🤝 💪 🫶'),
  group('Сердца', '❤️‍🔥 💔 💕 💞 💓 💗 💖 💘 💝 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💯'),
  group(
    'Космос и прочее',
    '🚀 🛰️ 🌍 🌙 ⭐ 🌟 ✨ ☄️ 🌞 🌈 ⚡ ❄️ 🎂 🎁 🏆 🥇 💎 💰 🍀 🎯 👀 🧠 🦾 🤖 👻 💀 🙈 🙉 🙊 🐈 🐕 🍕 🍺 ☕ 🍿 ⚽ 🎸 🎮 📌 ✅',
  ),
];

function group(title: string, emojis: string) {
  return { title, emojis: emojis.split(' ') };
}
