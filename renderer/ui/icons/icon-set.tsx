// Every icon that the interface uses. Take one from lucide.dev by adding a line here.
import {
  ArrowLeft,
  ArrowRight,
  Box,
  Check,
  ChevronDown,
  ChevronRight,
  CircleCheck,
  Clapperboard,
  Copy,
  Database,
  ExternalLink,
  FileCode,
  FileText,
  FolderOpen,
  Globe,
  Hand,
  Image,
  Info,
  Music,
  Plug,
  Search,
  Settings,
  TriangleAlert,
  Type,
  X,
  Zap,
} from 'lucide-react'
import { createIcon, withIconSize } from './icon.tsx'

export const ArrowLeftIcon = withIconSize(ArrowLeft)
export const ArrowRightIcon = withIconSize(ArrowRight)
export const BoxIcon = withIconSize(Box)
export const CheckCircleIcon = withIconSize(CircleCheck)
export const CheckIcon = withIconSize(Check)
export const ChevronDownIcon = withIconSize(ChevronDown)
export const ChevronRightIcon = withIconSize(ChevronRight)
export const CloseIcon = withIconSize(X)
export const CopyIcon = withIconSize(Copy)
export const DatabaseIcon = withIconSize(Database)
export const ExternalLinkIcon = withIconSize(ExternalLink)
export const FileCodeIcon = withIconSize(FileCode)
export const FileTextIcon = withIconSize(FileText)
export const FolderOpenIcon = withIconSize(FolderOpen)
export const GlobeIcon = withIconSize(Globe)
export const HandIcon = withIconSize(Hand)
export const ImageIcon = withIconSize(Image)
export const InfoIcon = withIconSize(Info)
export const MusicIcon = withIconSize(Music)
export const PlugIcon = withIconSize(Plug)
export const SearchIcon = withIconSize(Search)
export const SettingsIcon = withIconSize(Settings)
export const TextIcon = withIconSize(Type)
export const VideoIcon = withIconSize(Clapperboard)
export const WarningIcon = withIconSize(TriangleAlert)
export const ZapIcon = withIconSize(Zap)

const RING = { cx: 12, cy: 12, r: 9 }

export const CircleIcon = createIcon('circle', [['circle', RING]])
export const CircleDotIcon = createIcon('circle-dot', [
  ['circle', RING],
  ['circle', { cx: 12, cy: 12, r: 3, fill: 'currentColor', stroke: 'none' }],
])
export const SpinnerIcon = createIcon(
  'spinner',
  [
    ['circle', { ...RING, opacity: 0.25 }],
    ['path', { d: 'M12 3a9 9 0 0 1 9 9' }],
  ],
  'spin',
)
export const GitBranchIcon = createIcon('git-branch', [
  ['circle', { cx: 6, cy: 5, r: 2.5 }],
  ['circle', { cx: 6, cy: 19, r: 2.5 }],
  ['circle', { cx: 18, cy: 7, r: 2.5 }],
  ['path', { d: 'M6 7.5v9M18 9.5c0 4-3.5 5-9.5 8' }],
])
