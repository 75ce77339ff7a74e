/** Lies flat, both pads down; turned by 135 degrees it is the lifted handset. */
const HANDSET =
  'M3 15.4V12.6C3 8.8 7 7.4 12 7.4S21 8.8 21 12.6V15.4H15.6V12.4C13.6 11.6 10.4 11.6 8.4 12.4V15.4Z';

/** Calls, and the ways sound and picture take. */
export const CALL_GLYPHS = {
  phone: (
    <>
      <path d={HANDSET} transform="translate(-1.6 1.6) rotate(-135 12 12)" />
      <path d="M14.6 3.6A7 7 0 0 1 19.6 7" />
      <circle className="ic-acc" cx="20.4" cy="9.4" r="1.9" />
    </>
  ),
  'phone-off': (
    <>
      <path d={HANDSET} transform="translate(0 -2.4)" />
      <path className="ic-acc" d="M7 17.6H17V19.6H7Z" />
    </>
  ),
  'phone-down': (
    <>
      <path d="M3 13V9.4L6.4 5.6H17.6L21 9.4V13H15.6V10.2H8.4V13Z" />
      <path className="ic-acc" d="M7 17.6H17V19.6H7Z" />
    </>
  ),
  'phone-in': (
    <>
      <path d={HANDSET} transform="translate(-1.6 1.6) rotate(-135 12 12)" />
      <path className="ic-acc-s" d="M20.8 3.2L15 9M15 4.4V9H19.6" />
    </>
  ),
  mic: (
    <>
      <path d="M8.4 6.4A3.6 3.6 0 0 1 15.6 6.4V10.4A3.6 3.6 0 0 1 8.4 10.4Z" />
      <path d="M4.8 10.8A7.2 7.2 0 0 0 19.2 10.8M12 18V21M8.4 21H15.6" />
      <circle className="ic-acc" cx="12" cy="6.8" r="1.6" />
    </>
  ),
  'mic-off': (
    <>
      <path
        strokeLinecap="butt"
        d="M8.6 5.2A3.6 3.6 0 0 1 15.6 6.4V10.4A3.6 3.6 0 0 1 15.3 11.8M8.4 8.4V10.4A3.6 3.6 0 0 0 13.6 13.6"
      />
      <path
        strokeLinecap="butt"
        d="M4.8 10V10.8A7.2 7.2 0 0 0 16.5 16.5M18.1 14.6A7.2 7.2 0 0 0 19.2 10.8V10"
      />
      <path d="M12 18V21M8.4 21H15.6" />
      <path className="ic-acc-s" d="M3.6 3.6L20.4 20.4" />
    </>
  ),
  video: (
    <>
      <path d="M2.8 6H15.2V18H2.8ZM15.2 10.4L21.2 7V17L15.2 13.6" />
      <path className="ic-acc" d="M5.6 8.8H8.8V12H5.6Z" />
    </>
  ),
  camera: (
    <>
      <path d="M2.8 7.4H7L8.8 4.4H15.2L17 7.4H21.2V19.6H2.8Z" />
      <circle cx="11.6" cy="13.4" r="3.5" />
      <path className="ic-acc" d="M16.8 9.8H19V12H16.8Z" />
    </>
  ),
  'camera-flip': (
    <>
      <path d="M2.2 7H6.6L8.4 4H15.6L17.4 7H21.8V20.6H2.2Z" />
      <path className="ic-acc-s" d="M7.8 12.6A4.3 4.3 0 0 1 15.4 11.2M16 9V11.6H13.4" />
      <path d="M16.2 15A4.3 4.3 0 0 1 8.6 16.4M8 18.6V16H10.6" />
    </>
  ),
  speaker: (
    <>
      <path d="M2.8 9H6.6L12 4.4V19.6L6.6 15H2.8Z" />
      <path className="ic-acc-s" d="M15.4 9A4.4 4.4 0 0 1 15.4 15" />
      <path d="M18.2 5.8A8.6 8.6 0 0 1 18.2 18.2" />
    </>
  ),
  'speaker-loud': (
    <>
      <path d="M2 9.4H4.8L9.2 5.6V18.4L4.8 14.6H2Z" />
      <path className="ic-acc-s" d="M12.4 9.6A3.4 3.4 0 0 1 12.4 14.4" />
      <path d="M15 6.8A7.2 7.2 0 0 1 15 17.2M17.8 4A11.2 11.2 0 0 1 17.8 20" />
    </>
  ),
  'speaker-off': (
    <>
      <path d="M2.8 9H6.6L12 4.4V19.6L6.6 15H2.8Z" />
      <path className="ic-acc-s" d="M15.8 9.4L21 14.6M21 9.4L15.8 14.6" />
    </>
  ),
  earpiece: (
    <>
      <path d="M5.4 9.6C5.4 5.8 8 3.2 11.4 3.2S17.4 5.8 17.4 9.2C17.4 13 14 13.8 13.4 16.8C12.9 19.4 11.4 20.8 9.6 20.8C7.6 20.8 6.4 19.4 6.4 17.4" />
      <path d="M8.8 9.8C8.8 8 9.8 6.9 11.3 6.9S13.8 8 13.8 9.4C13.8 11.4 10.9 11.7 10.9 14.2" />
      <circle className="ic-acc" cx="19.8" cy="4.4" r="2" />
    </>
  ),
  headphones: (
    <>
      <path d="M3.4 13.4V11.8A8.6 8.6 0 0 1 20.6 11.8V13.4" />
      <path d="M3.4 13.4H8.4V20.4H3.4ZM15.6 13.4H20.6V20.4H15.6Z" />
      <path className="ic-acc" d="M17.2 15.2H19V18.6H17.2Z" />
    </>
  ),
  'headphones-off': (
    <>
      <path
        strokeLinecap="butt"
        d="M3.4 13.4V11.8A8.6 8.6 0 0 1 5.8 5.8M7.8 4.3A8.6 8.6 0 0 1 18.6 6.4"
      />
      <path d="M3.4 13.4H8.4V20.4H3.4Z" />
      <path strokeLinecap="butt" d="M15.6 15.6V20.4H20.4M16.9 13.4H20.6V17.1" />
      <path className="ic-acc-s" d="M3.6 3.6L20.4 20.4" />
    </>
  ),
  'headphones-bt': (
    <>
      <path d="M3 13.6V11.4A9 9 0 0 1 21 11.4V13.6" />
      <path d="M3 13.6H6V20H3ZM18 13.6H21V20H18Z" />
      <path
        className="ic-acc-s"
        strokeWidth="1.5"
        d="M9.4 11.4L14.4 17L12 19.8V8.6L14.4 11.4L9.4 17"
      />
    </>
  ),
  'headphones-wire': (
    <>
      <path d="M3.4 10.6V10A8.6 7.6 0 0 1 20.6 10V10.6" />
      <path d="M3.4 10.6H7.4V16.4H3.4ZM16.6 10.6H20.6V16.4H16.6ZM18.6 16.4V20.6H14" />
      <path className="ic-acc" d="M9.4 18.8H13V22.4H9.4Z" />
    </>
  ),
  'screen-share': (
    <>
      <path d="M2.8 3.8H21.2V16.6H2.8ZM12 16.6V20.6M7.8 20.6H16.2" />
      <path d="M12 13.2V7.6M8.9 10.3L12 7.2L15.1 10.3" />
      <path className="ic-acc" d="M16.8 6H19V8.2H16.8Z" />
    </>
  ),
  'screen-stop': (
    <>
      <path d="M2.8 3.8H21.2V16.6H2.8ZM12 16.6V20.6M7.8 20.6H16.2" />
      <path className="ic-acc-s" d="M9.2 7.4L14.8 13M14.8 7.4L9.2 13" />
    </>
  ),
  monitor: (
    <>
      <path d="M2.8 3.8H21.2V16.6H2.8ZM12 16.6V20.6M7.8 20.6H16.2" />
      <path opacity="0.55" d="M6.4 13.2C10.4 13.2 13.4 11.6 15 9" />
      <circle className="ic-acc" cx="16.6" cy="7.8" r="1.8" />
    </>
  ),
  mute: (
    <>
      <path
        strokeLinecap="butt"
        d="M17.4 17.4H4.8L7 14.6V10A5 5 0 0 1 7.6 7.6M9.3 5.8A5 5 0 0 1 17 10V13.5"
      />
      <path d="M12 5V3M10 20.8H14" />
      <path className="ic-acc-s" d="M3.6 3.6L20.4 20.4" />
    </>
  ),
};
