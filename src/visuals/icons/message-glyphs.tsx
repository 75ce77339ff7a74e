/** Writing, answering and sorting messages. */
export const MESSAGE_GLYPHS = {
  send: (
    <>
      <path className="ic-acc" d="M20.4 3.6L10.2 13.8L14 20.4Z" />
      <path d="M20.2 3.8L3.6 10L10.2 13.8L14 20.4ZM10.2 13.8L17.4 6.6" />
    </>
  ),
  attach: (
    <>
      <path
        d="M16.8 7V16.2A4.8 4.8 0 0 1 7.2 16.2V6.4A3.2 3.2 0 0 1 13.6 6.4V15.4A1.6 1.6 0 0 1 10.4 15.4V8"
        transform="rotate(40 12 12)"
      />
      <circle className="ic-acc" cx="19.4" cy="19.4" r="2" />
    </>
  ),
  emoji: (
    <>
      <circle cx="12" cy="12" r="9" />
      <path d="M7.8 14.2C9.4 17 14.6 17 16.2 14.2" />
      <path className="ic-fill" d="M7.4 7.8H10V10.4H7.4Z" />
      <path className="ic-acc" d="M13.6 8.3H17.4V10.1H13.6Z" />
    </>
  ),
  poop: (
    <>
      <path d="M5.6 14.8H18.4A2.9 2.9 0 0 1 18.4 20.6H5.6A2.9 2.9 0 0 1 5.6 14.8Z" />
      <path strokeLinecap="butt" d="M8.2 14.8A2.7 2.7 0 0 1 8.4 9.4H15.2A2.7 2.7 0 0 1 15.8 14.8" />
      <path strokeLinecap="butt" d="M9.8 9.4C8.6 6.4 12.2 5.8 10.8 2.8C14.4 3.4 15.6 6.8 14 9.4" />
      <path className="ic-acc-s" d="M19.4 3.4V7.4M17.4 5.4H21.4" />
    </>
  ),
  reply: <path d="M9.4 4.8L3.6 10.6L9.4 16.4M4 10.6H20.2V19" />,
  forward: <path d="M14.6 4.8L20.4 10.6L14.6 16.4M20 10.6H3.8V19" />,
  edit: (
    <>
      <path d="M5.1 15.3L16.6 3.8L20.2 7.4L8.7 18.9M13.6 6.8L17.2 10.4" />
      <path className="ic-acc" d="M2.8 21.2L4.8 14.4L9.6 19.2Z" />
    </>
  ),
  copy: (
    <>
      <path d="M8.4 8.4H20.4V20.4H8.4ZM4.6 15.6H3.6V3.6H15.6V4.6" />
      <path className="ic-acc" d="M12.6 12.6H16.2V16.2H12.6Z" />
    </>
  ),
  trash: (
    <path d="M3.4 6.6H20.6M8.8 6.6V3.2H15.2V6.6M5.4 6.6L6.4 20.8H17.6L18.6 6.6M10 10.8V16.6M14 10.8V16.6" />
  ),
  check: <path d="M4 12.6L9.4 18L20 6.4" />,
  'check-double': (
    <>
      <path d="M2.2 12.8L6.8 17.4L14.6 7.6" />
      <path className="ic-acc-s" d="M12.4 16L13.8 17.4L21.8 7.6" />
    </>
  ),
  select: (
    <>
      <path d="M3.6 3.6H20.4V20.4H3.6Z" />
      <path className="ic-acc-s" d="M7.6 12.2L10.8 15.4L16.4 8.8" />
    </>
  ),
  close: <path d="M5.4 5.4L18.6 18.6M18.6 5.4L5.4 18.6" />,
  plus: <path d="M12 4.2V19.8M4.2 12H19.8" />,
  pin: (
    <>
      <path d="M8 3.2H16M9.2 3.2V9L6 12.8H18L14.8 9V3.2M12 12.8V18" />
      <path className="ic-acc" d="M10.5 18.6H13.5V21.6H10.5Z" />
    </>
  ),
  archive: (
    <>
      <path d="M2.8 4H21.2V8.8H2.8ZM4.6 8.8V20.2H19.4V8.8" />
      <path className="ic-acc" d="M9 12H15V14.2H9Z" />
    </>
  ),
  'folder-plus': (
    <>
      <path d="M2.8 4.6H9.4L11.8 7.6H21.2V19.6H2.8Z" />
      <path className="ic-acc-s" d="M12 10.8V16.4M9.2 13.6H14.8" />
    </>
  ),
};
