/** The code pages that thermal printers hold, and the characters beyond ASCII that each prints reliably. */
const CP437 =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐' +
  '└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0';
const CP850 =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐' +
  '└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0';
const WINDOWS_1252 = '€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜š›œžŸÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõöøùúûüýþÿ';

const CODE_PAGES = {
  ascii: { id: 0, characters: new Set<string>() },
  cp437: { id: 0, characters: new Set(CP437) },
  cp850: { id: 2, characters: new Set(CP850) },
  cp858: { id: 19, characters: new Set(CP850.replace('ı', '€')) },
  windows1252: { id: 16, characters: new Set(WINDOWS_1252) },
};

export type ThermalCodePage = keyof typeof CODE_PAGES;

const NON_ASCII = /\P{ASCII}/gu;

export function isAscii(text: string): boolean {
  return text.search(NON_ASCII) < 0;
}

/** The n of ESC t n. */
export function escPosCodePageId(codePage: ThermalCodePage): number {
  return CODE_PAGES[codePage].id;
}

export function codePageHolds(codePage: ThermalCodePage, text: string): boolean {
  return (text.match(NON_ASCII) ?? []).every((character) => CODE_PAGES[codePage].characters.has(character));
}
