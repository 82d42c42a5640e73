// The words with which providers and model servers refuse what is too much for their model.

const CONTEXT_SIZE = /context[ _](?:length|window|size|limit)/i
const TOO_MUCH =
  /exceed|maximum|configured|(?:greater|longer) than|too long|only (?:supports )?\d|\b(?:fit|full|reached|ran out)\b/i
const FULL =
  /\bn_keep\b|max_seq_len|context_limit=|maximum prompt length|prompt is too long: \d+ tokens|reduce the length of the messages|input token count \(|input length should be/i
/** Digits may be grouped, as in "16,000", or shortened, as in "16k". */
const NAMED_WINDOW =
  /(?:(?:context[ _](?:length|window|size)|prompt length)(?: is| of)?(?: only)?(?: supports)? \(?|\bn_ctx\b\D{1,4}|max_seq_len \(?|context_limit=|length should be \[1, ?|\d tokens > )(\d{1,3}(?:[,.'’\s]\d{3})+(?!\d)|\d+)( ?k\b)?/i
/** A smaller number isn't a window, but a price, for example, or the "1" of "1M". */
const MIN_WINDOW = 1000
const IMAGE =
  /image input is not supported|support image input|does(?: not|n't) support (?:images|vision)|data required for image input|is not a multimodal model|at most 0 image|unknown variant `image_url`|image_url is only supported/i

/** A refusal may end with the request or with what the model wrote: "Not enough credits" is then a game's own text. */
const QUOTED = /["'](?:failed_generation|input)["']:.*/s

/** What the provider itself says in a refusal. */
export function withoutQuotes(refusal: string): string {
  return refusal.replace(QUOTED, '')
}

/** Whether a request was longer than the model's context window. */
export function isWindowFull(refusal: string): boolean {
  const words = withoutQuotes(refusal)
  return FULL.test(words) || (CONTEXT_SIZE.test(words) && TOO_MUCH.test(words))
}

/** The context window that such a refusal names, in tokens. */
export function namedWindow(refusal: string): number | undefined {
  const [, digits, thousands] = NAMED_WINDOW.exec(withoutQuotes(refusal)) ?? []
  const window = Number(digits?.replace(/\D/g, '')) * (thousands ? 1000 : 1)
  return window >= MIN_WINDOW ? window : undefined
}

/** Whether the model refused to look at pictures. */
export function isImageRefused(refusal: string): boolean {
  return IMAGE.test(withoutQuotes(refusal))
}
