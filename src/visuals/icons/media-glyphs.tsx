/** Music, playback and pictures. */
export const MEDIA_GLYPHS = {
  radio: (
    <>
      <path d="M2.8 8.8H21.2V20.4H2.8ZM6.4 8.8L17.6 3.2" />
      <circle cx="8.4" cy="14.6" r="2.8" />
      <path d="M14.4 12.4H18" />
      <path className="ic-acc" d="M15 15.4H17.6V18H15Z" />
    </>
  ),
  music: (
    <>
      <circle cx="6.2" cy="17.8" r="2.8" />
      <path d="M9 17.8V6L20 3.6V15.6" />
      <path d="M9 9.8L20 7.4" />
      <circle className="ic-acc" cx="17.2" cy="15.8" r="3.6" />
    </>
  ),
  play: <path className="ic-acc" d="M6 3.4L20.4 12L6 20.6Z" />,
  pause: <path d="M5.4 4.4H9.4V19.6H5.4ZM14.6 4.4H18.6V19.6H14.6Z" />,
  stop: <path d="M5 5H19V19H5Z" />,
  'skip-next': (
    <>
      <path d="M5 5.6L14.4 12L5 18.4Z" />
      <path className="ic-acc" d="M18 4.6H20.2V19.4H18Z" />
    </>
  ),
  'skip-prev': (
    <>
      <path d="M19 5.6L9.6 12L19 18.4Z" />
      <path className="ic-acc" d="M3.8 4.6H6V19.4H3.8Z" />
    </>
  ),
  image: (
    <>
      <path d="M2.8 4H21.2V20H2.8Z" />
      <path d="M3.4 17L9 10.8L13.6 15.6L15.8 13.4L20.4 17.8" />
      <circle className="ic-acc" cx="16.6" cy="8.4" r="1.9" />
    </>
  ),
  fullscreen: <path d="M3.8 9V3.8H9M15 3.8H20.2V9M20.2 15V20.2H15M9 20.2H3.8V15" />,
  window: (
    <>
      <path className="ic-acc" d="M2.8 4.2H21.2V9H2.8Z" />
      <path d="M2.8 4.2H21.2V19.8H2.8Z" />
    </>
  ),
  'picture-in-picture': (
    <>
      <path d="M21.2 10.4V4.2H2.8V19.8H10.4" />
      <path className="ic-acc" d="M13.4 13.2H21.2V19.8H13.4Z" />
    </>
  ),
  mirror: (
    <>
      <path d="M8.4 6.4V17.6H2.8ZM15.6 6.4V17.6H21.2Z" />
      <path className="ic-acc-s" d="M12 3.4V5.8M12 10.8V13.2M12 18.2V20.6" />
    </>
  ),
};
