/*
 * Loads pictures of the market through inPictureQueue and shows them as covers. Both components
 * get their addresses from the same hook, so a path seen in two places has one read key.
 * MarketCover puts a glyph where no picture is there yet.
 */
import { mediaFileInfo } from '#shared/media/media-files.ts'
import { getSkillMarketAsset } from '../../../client/requests/skills.ts'
import { useRead } from '../../../client/use-read.ts'
import { SkillIcon as SkillGlyph } from '../../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import { classes } from '../../../ui/kit/classes.ts'
import { inPictureQueue } from '../../../widgets/plugins/market-pictures.ts'
import { SkillIcon } from '../../../widgets/skills/skill-icon.tsx'
import './market-cover.css'

/** The address of a picture of the market; `undefined` until it is there, and when it can't be read. */
export function useMarketAssetUrl(path: string | undefined): string | undefined {
  // The path is part of the key, so a new path is a new read. Without a path the read is disabled,
  // which path! relies on.
  const { data } = useRead(
    ['skill-market-asset', path],
    (signal) => inPictureQueue(() => getSkillMarketAsset(path!, signal), 'front'),
    { enabled: path !== undefined },
  )
  return useBlobUrl(data)
}

interface MarketCoverProps {
  cover?: string
  /** Plays over the cover. */
  motion?: string
  large?: boolean
}

export function MarketCover({ cover, motion, large = false }: MarketCoverProps) {
  const coverUrl = useMarketAssetUrl(cover)
  // Without motion this read stays disabled, so the moving file isn't fetched before the caller
  // passes one.
  const motionUrl = useMarketAssetUrl(motion)
  const isVideo = motion !== undefined && mediaFileInfo(motion)?.mediaType === 'video'
  // A moving image takes the cover's place once it has loaded. A video's address is kept out of
  // here, as it would end up in an img.
  const picture = isVideo ? coverUrl : (motionUrl ?? coverUrl)
  return (
    <span className={classes('skill-cover', large && 'is-large')} aria-hidden>
      {isVideo && motionUrl ? (
        <video src={motionUrl} muted loop autoPlay playsInline />
      ) : picture ? (
        <img src={picture} alt="" />
      ) : (
        <SkillGlyph size="lg" />
      )}
    </span>
  )
}

/** A Skill's icon that shows a cover of the market. */
export function SkillCoverIcon({ cover, large }: { cover?: string; large?: boolean }) {
  const url = useMarketAssetUrl(cover)
  return <SkillIcon large={large} icon={url && <img src={url} alt="" />} />
}
