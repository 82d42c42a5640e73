/*
 * Turns a compact block of stems into the list of preset voices, once, when the module loads. The
 * language, the gender and a fallback name come from the parts of a stem, while small tables
 * override language codes, supply vendor names and switch on the dialect and style rules. Lookups
 * by id then search the finished list. A new voice needs its stem in the block, and the same stem
 * in a table if it has a rule of its own.
 */
import { ownEntry } from '#shared/core/record.ts'

/** A preset voice of Doubao Speech. Any other Speaker ID may be sent too, and no preset's rule applies to it. */
export interface VolcengineTtsVoice {
  /** The vendor's Speaker ID. */
  id: string
  /**
   * Unique within the list: a generated name that is already taken gets a number.
   */
  name: string
  gender: 'female' | 'male'
  /**
   * The code from `LANGUAGES`, or else the first segment of the id: `mx_male_migu` gives `es-mx`,
   * `ja_male_yusuke` gives `ja`.
   */
  language: string
  /** Takes the dialect option. */
  dialects?: true
  /** Doesn't follow the style option. */
  noInstructions?: true
}

const ID_ENDING = '_uranus_bigtts'
/** Speaker IDs without their ending, in the order of the voice menu: language, gender, name. */
const STEMS = `
  zh_female_vv zh_female_xiaohe zh_male_m191 zh_male_taocheng zh_male_liufei zh_female_sophie
  zh_female_qingxinnvsheng zh_female_cancan zh_female_sajiaoxuemei zh_female_tianmeixiaoyuan
  zh_female_tianmeitaozi zh_female_shuangkuaisisi zh_female_peiqi zh_female_linjianvhai
  zh_male_shaonianzixin zh_male_sunwukong zh_female_yingyujiaoxue zh_female_kefunvsheng zh_female_xiaoxue
  zh_male_dayi zh_female_mizai zh_female_jitangnv zh_female_meilinvyou zh_female_liuchangnv
  zh_male_ruyayichen en_male_tim en_female_dacey en_female_stokie zh_female_wenroumama
  zh_male_jieshuoxiaoming zh_female_tvbnv zh_male_yizhipiannan zh_female_qiaopinv zh_female_zhishuaiyingzi
  zh_male_linjiananhai zh_male_silang zh_male_ruyaqingnian zh_male_qingcang zh_male_xionger
  zh_female_yingtaowanzi zh_male_wennuanahu zh_male_naiqimengwa zh_female_popo zh_female_gaolengyujie
  zh_male_aojiaobazong zh_male_lanyinmianbao zh_male_fanjuanqingnian zh_female_wenroushunv
  zh_female_gufengshaoyu zh_male_huolixiaoge zh_male_baqiqingshu zh_male_xuanyijieshuo zh_female_mengyatou
  zh_female_tiexinnvsheng zh_female_jitangmei zh_male_cixingjieshuonan zh_male_liangsangmengzai
  zh_female_kailangjiejie zh_male_gaolengchenwen zh_male_shenyeboke zh_male_lubanqihao zh_female_jiaochuannv
  zh_female_linxiao zh_female_lingling zh_female_chunribu zh_male_tangseng zh_male_zhuangzhou
  zh_male_kailangdidi zh_male_zhubajie zh_female_ganmaodianyin zh_female_chanmeinv zh_female_nvleishen
  zh_female_qinqienv zh_male_kuailexiaodong zh_male_kailangxuezhang zh_male_youyoujunzi
  zh_female_wenjingmaomao zh_female_zhixingnv zh_male_qingshuangnanda zh_male_yuanboxiaoshu
  zh_male_yangguangqingnian zh_female_qingchezizi zh_female_tianmeiyueyue zh_female_xinlingjitang
  zh_male_wenrouxiaoge zh_female_roumeinvyou zh_male_dongfanghaoran zh_female_wenrouxiaoya
  zh_male_tiancaitongsheng zh_female_wuzetian zh_female_gujie zh_male_guanggaojieshuo zh_female_shaoergushi
  id_female_cesna id_male_ikbal vi_female_f01507b es_male_mariano es_female_romina ms_male_hazeem
  ms_female_qis th_male_angpao th_female_elle th_female_cake th_male_paran id_female_prisma en_male_ryan
  ja_male_yusuke mx_male_migu it_male_luca it_male_enzo2 es_male_angel es_male_francisc ar_female_dina
  ar_female_fatma ar_male_youssef de_female_bv081 de_male_sven en_male_alberto en_male_alex
  en_female_allison en_female_brittney en_male_bruce en_male_chandler_p1 en_male_cowboy_john_b en_male_david
  en_male_diyuwenrounan en_male_godfather en_male_gollum en_male_hades en_female_hayley en_male_jamie
  en_female_jane en_female_jenny en_male_jidongchuanjiaoshi en_male_jimmy en_female_joanne en_male_joker
  en_male_josh en_male_josh_coery en_male_kevin en_male_knightley en_male_marcus en_female_mel
  en_male_michael en_male_michael_kevin en_female_myra en_female_myra_cmb en_female_nadia en_female_natasha
  en_female_rachel_p1 en_male_ronald en_male_russell en_female_scarlet_p1 en_female_sharron en_male_simba_p1
  en_female_skye en_male_valentino en_male_valentino_corey en_female_wenrouzhishijieshuonv
  en_female_xinwenjieshuonv en_male_yangguangjieshuonan es_female_bv084 es_male_dani es_male_guillem
  es_female_ht_mx_f6 fr_female_fr_bv078 fr_female_fr_f47 fr_male_fr_m29 fr_male_usseau id_male_bv160
  id_male_bv160dialogue id_male_bv160narration id_female_bv161 id_female_bv161dialogue
  id_female_bv161narration id_female_bv164 id_male_bv164dialogue id_male_bv164narration id_female_f20
  id_male_han id_male_m08 id_female_phulia ja_female_bv024 ja_female_bv520 ja_female_bv521 ja_female_bv522
  ja_female_bv523 ja_male_bv524 ja_female_minimi ja_female_shirou ko_male_bv545 ko_female_bv546 ko_male_m03
  ko_male_shane ms_male_ham ms_male_naim mx_female_bv065 mx_male_bv165dialogue mx_male_bv165narrator
  mx_female_bv166dialogue mx_female_bv166emotion mx_female_bv166narrator mx_male_felipe mx_male_ht_mx_m012
  mx_female_leslie mx_male_marcelo pt_male_bv172 pt_male_bv172dialogue pt_male_bv172emotion
  pt_male_bv172narrator pt_female_bv173 pt_female_bv173dialogue pt_female_bv173emotion
  pt_female_bv173narrator pt_female_bv530 pt_male_bv531 pt_female_mari pt_male_martins pt_male_rael
  ru_female_af07 ru_female_irinae ru_male_pavel ru_female_sophie ru_male_vlad th_female_bv568_angry
  th_female_bv568_fear th_female_bv568_happy th_female_bv568_hate th_female_bv568_neutral
  th_female_bv568_sad th_female_bv568_suprise tl_female_annika tl_male_ed tl_female_hervie vi_female_hong
  vi_female_ling vi_female_linh vi_female_partner vi_female_ruan vi_female_wu vi_male_wumg it_male_enzo`

/** Where a language's code isn't the first segment of its ids. */
const LANGUAGES: Record<string, string> = { zh: 'zh-cn', es: 'es-es', mx: 'es-mx', pt: 'pt-br', tl: 'fil' }

/** The voices with a rule of their own, and the vendor's names for them. */
const WITH_DIALECTS: Record<string, string> = {
  zh_female_vv: 'Vivi',
  zh_female_xiaohe: '小何',
  zh_male_m191: '云舟',
  zh_male_taocheng: '小天',
}
/**
 * An entry here does two jobs: its key sets `noInstructions`, and its value replaces the name that
 * the id would give, as `Toby` does for `pt_male_martins`. Keys are stems, without the ending.
 */
const WITHOUT_INSTRUCTIONS: Record<string, string> = {
  th_female_cake: 'Cake',
  th_male_paran: 'Paran',
  id_female_prisma: 'Prisma',
  en_male_ryan: 'Ryan',
  ja_male_yusuke: 'Yusuke',
  mx_male_migu: 'Migu',
  it_male_luca: 'Luca',
  it_male_enzo2: 'Enzo2',
  es_male_angel: 'Angel',
  es_male_francisc: 'Francisc',
  de_male_sven: 'Sven',
  en_male_cowboy_john_b: 'John',
  en_male_josh_coery: 'Josiah',
  en_male_michael_kevin: 'Michael_Kevin',
  en_female_myra_cmb: 'Sunny',
  en_male_valentino_corey: 'Clark',
  fr_male_usseau: 'Usseau',
  ja_female_minimi: 'Minimi',
  ko_male_shane: 'Shane',
  mx_male_felipe: 'Felipe',
  pt_male_martins: 'Toby',
  it_male_enzo: 'Enzo',
}

/**
 * Must stay below `STEMS` and the tables: `listVoices` is hoisted, but the constants that it reads
 * have no value until their own lines have run.
 */
export const VOLCENGINE_TTS_VOICES: readonly VolcengineTtsVoice[] = listVoices()

/**
 * Compares the whole id, ending included. No id, or one outside the list, gives `undefined`, which
 * is how a caller can tell a preset from another Speaker ID.
 */
export function findVolcengineTtsVoice(id: string | undefined): VolcengineTtsVoice | undefined {
  return VOLCENGINE_TTS_VOICES.find((voice) => voice.id === id)
}

/** A voice whose vendor name isn't known is named after its id, with a number where that name is taken. */
function listVoices(): VolcengineTtsVoice[] {
  // On a stem that stood in both tables, the name from the second would win.
  const vendorNames = { ...WITH_DIALECTS, ...WITHOUT_INSTRUCTIONS }
  // Holds the vendor names before any name is generated, so an earlier voice can't take one that
  // belongs to a later stem, such as `Enzo` for the very last.
  const taken = new Set(Object.values(vendorNames))
  // Depends on the order of calls, because each call reserves the name that it returns. Moving
  // stems that share a name can therefore swap which voice carries the number.
  const freeName = (words: string[]) => {
    // Joins the segments after the gender: `en_male_chandler_p1` gives `Chandler P1`.
    const plain = words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ')
    let name = plain
    // The plain name is tried first and numbers start at 2: `zh_female_sophie` becomes `Sophie`,
    // and the later `ru_female_sophie` becomes `Sophie 2`.
    for (let number = 2; taken.has(name); number++) name = `${plain} ${number}`
    taken.add(name)
    return name
  }
  // The block starts with a line break, so without `trim` the split would yield an empty first
  // stem and a voice whose id is just the ending.
  return STEMS.trim()
    .split(/\s+/)
    .map((stem) => {
      // The cast isn't checked at runtime, so a stem must keep the form language, gender, then one
      // or more words.
      const [language, gender, ...words] = stem.split('_') as [string, 'female' | 'male', ...string[]]
      // `freeName` runs only for stems without a vendor name, so the others use up no number.
      // Where a stem isn't in a rule table, the spread of `false` adds no key at all.
      return {
        id: stem + ID_ENDING,
        name: ownEntry(vendorNames, stem) ?? freeName(words),
        gender,
        language: ownEntry(LANGUAGES, language) ?? language,
        ...(stem in WITH_DIALECTS && { dialects: true }),
        ...(stem in WITHOUT_INSTRUCTIONS && { noInstructions: true }),
      }
    })
}
