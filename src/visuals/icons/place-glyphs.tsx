/** Places, people and the things of the sky. */
export const PLACE_GLYPHS = {
  chat: (
    <>
      <path d="M15.2 4.6H3.4V16.4H5.6V20.2L9.6 16.4H20.6V9.4" />
      <path d="M7.6 8.7H13M7.6 12.4H16.4" />
      <circle className="ic-acc" cx="20" cy="4.6" r="2.1" />
    </>
  ),
  room: (
    <>
      <path d="M12 2.9C15 5.4 16.4 8.2 16.4 11.4V16.6H7.6V11.4C7.6 8.2 9 5.4 12 2.9Z" />
      <path d="M7.6 11.6L3.8 15.4V19.2L7.6 16.6M16.4 11.6L20.2 15.4V19.2L16.4 16.6M10 20.6H14" />
      <circle className="ic-acc" cx="12" cy="10.4" r="1.9" />
    </>
  ),
  services: (
    <>
      <path d="M3.6 3.6H10.2V10.2H3.6ZM13.8 3.6H20.4V10.2H13.8ZM3.6 13.8H10.2V20.4H3.6Z" />
      <circle className="ic-acc" cx="17.1" cy="17.1" r="3.2" />
      <path d="M13.4 20C16.6 19.4 19.4 17 21 13.6" />
    </>
  ),
  channel: (
    <>
      <path d="M12 12.4V20.6M8 20.6H16" />
      <path d="M9 11.6A4.3 4.3 0 0 1 9 5.4M15 5.4A4.3 4.3 0 0 1 15 11.6" />
      <path d="M6.1 14.4A8.3 8.3 0 0 1 6.1 2.6M17.9 2.6A8.3 8.3 0 0 1 17.9 14.4" />
      <circle className="ic-acc" cx="12" cy="8.5" r="1.9" />
    </>
  ),
  members: (
    <>
      <circle cx="9" cy="8" r="3.9" />
      <path d="M2.6 20.2C2.6 16.6 5 14.8 9 14.8S15.4 16.6 15.4 20.2Z" />
      <path d="M15.4 4.5A3.7 3.7 0 0 1 15.4 11.3M18 15.2C20.2 16 21.4 17.6 21.4 20.2H19" />
      <path className="ic-acc" d="M5.9 7.1H12.1V8.9H5.9Z" />
    </>
  ),
  contact: (
    <>
      <path d="M2.8 4.6H21.2V19.4H2.8Z" />
      <path d="M5.6 15.9C5.6 14.2 6.6 13.3 8.4 13.3S11.2 14.2 11.2 15.9" />
      <path d="M14.6 9.8H17.8M14.6 14.2H17.8" />
      <circle className="ic-acc" cx="8.4" cy="9.4" r="2" />
    </>
  ),
  globe: (
    <>
      <path d="M14.6 3.7A8.7 8.7 0 1 0 20.3 9.4M3.3 12H20.7" />
      <ellipse cx="12" cy="12" rx="3.9" ry="8.7" />
      <circle className="ic-acc" cx="18.6" cy="5.4" r="2.1" />
    </>
  ),
  telegram: (
    <>
      <circle cx="12" cy="12" r="9" />
      <path className="ic-fill" d="M5.6 12L17.6 7.1L15.4 17.1L11.9 14.5L10.2 16.2L9.7 13.2Z" />
    </>
  ),
  link: (
    <>
      <path d="M9.6 7.4H2.8V16.6H9.6M14.4 7.4H21.2V16.6H14.4M7 12H17" />
      <path className="ic-acc" d="M10.2 10.2H13.8V13.8H10.2Z" />
    </>
  ),
  shield: (
    <>
      <path d="M12 2.9L19.8 5.8V11.4C19.8 16 16.9 19.4 12 21.2C7.1 19.4 4.2 16 4.2 11.4V5.8Z" />
      <circle className="ic-acc" cx="12" cy="11.8" r="2.4" />
    </>
  ),
  bag: (
    <>
      <path d="M4.6 7H19.4L20.6 20.8H3.4Z" />
      <path d="M8 10.6V7A4 4 0 0 1 16 7V10.6" />
      <circle className="ic-acc" cx="12" cy="15.4" r="2.1" />
    </>
  ),
  ingot: (
    <>
      <path d="M5 11.6H19L21.6 19H2.4Z" />
      <path strokeLinecap="butt" d="M5 11.6L8 6.8H16L19 11.6" />
      <path className="ic-acc-s" d="M8 15.4H16" />
    </>
  ),
  star: (
    <>
      <path d="M12 4.1L14.6 9.4L20.5 10.2L16.2 14.3L17.2 20.1L12 17.3L6.8 20.1L7.8 14.3L3.5 10.2L9.4 9.4Z" />
      <circle className="ic-acc" cx="12" cy="12.9" r="2" />
    </>
  ),
  satellite: (
    <>
      <path d="M9 5L21.4 8.8M11 9.8L20.4 15.2M9.8 11L15.2 20.4M5 9L8.8 21.4" />
      <circle className="ic-acc" cx="7.4" cy="7.4" r="4.8" />
    </>
  ),
  'planet-status': (
    <>
      <path d="M2.2 12.6A9.4 2.8 0 0 1 21 12.6" transform="rotate(-38 11.6 12.6)" />
      <circle className="ic-acc" cx="11.6" cy="12.6" r="5.6" />
      <path d="M2.2 12.6A9.4 2.8 0 0 0 21 12.6" transform="rotate(-38 11.6 12.6)" />
      <circle className="ic-fill" cx="21" cy="2.8" r="1.5" />
    </>
  ),
  'planet-lock': (
    <>
      <path d="M1.8 9.2A7.6 2.1 0 0 1 17 9.2" transform="rotate(-38 9.4 9.2)" />
      <circle className="ic-acc" cx="9.4" cy="9.2" r="4.4" />
      <path d="M1.8 9.2A7.6 2.1 0 0 0 17 9.2" transform="rotate(-38 9.4 9.2)" />
      <path d="M13.2 16.2H21.2V21.4H13.2ZM15 16.2V14.6A2.2 2.2 0 0 1 19.4 14.6V16.2" />
    </>
  ),
  'orv-dj': (
    <>
      <path d="M5.6 11.2C5.6 8 8.2 6.4 12 6.4S18.4 8 18.4 11.2V20H5.6ZM5.6 11.2H18.4M12 6.4V4.6" />
      <path d="M5.6 13H2.6V17.6H5.6M18.4 13H21.4V17.6H18.4" />
      <circle className="ic-fill" cx="12" cy="3.2" r="1.7" />
      <path className="ic-acc" d="M8.2 14.1H15.8V16.9H8.2Z" />
    </>
  ),
};
