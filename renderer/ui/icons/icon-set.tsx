// Every icon that the interface uses. Take one from lucide.dev by adding a line here.
import {
  Archive,
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  AtSign,
  BookOpen,
  Bot,
  Box,
  Camera,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  CircleAlert,
  CircleCheck,
  CirclePlus,
  CircleQuestionMark,
  CircleUserRound,
  Clapperboard,
  ClipboardPaste,
  Clock,
  Cloud,
  CloudUpload,
  Code,
  Columns2,
  Copy,
  CopyPlus,
  CornerDownRight,
  Cpu,
  Crop,
  Database,
  Dice5,
  Download,
  Ellipsis,
  Eraser,
  Expand,
  ExternalLink,
  Eye,
  File,
  FileCode,
  FileText,
  Film,
  Folder,
  FolderOpen,
  FoldVertical,
  Footprints,
  Gamepad2,
  Globe,
  GripHorizontal,
  Group,
  Hand,
  Hash,
  Heart,
  History,
  House,
  Image,
  Images,
  Import,
  Info,
  KeyRound,
  Layers,
  LayoutGrid,
  List,
  ListTodo,
  Maximize2,
  MessageSquare,
  MessageSquarePlus,
  Minimize2,
  Monitor,
  MousePointer2,
  Music,
  Palette,
  PanelLeft,
  Paperclip,
  Pause,
  Pencil,
  Play,
  Plug,
  Plus,
  Power,
  Redo2,
  RefreshCw,
  Route,
  Save,
  Scaling,
  Scissors,
  Search,
  Server,
  Settings,
  Share,
  Shuffle,
  SlidersHorizontal,
  Smartphone,
  Sparkles,
  Square,
  SquareDashedMousePointer,
  SquareSlash,
  SquareTerminal,
  Table2,
  Tablet,
  ToggleLeft,
  Toolbox,
  Trash2,
  TriangleAlert,
  Type,
  Undo2,
  Ungroup,
  Upload,
  UserRound,
  Users,
  Volume2,
  VolumeX,
  WandSparkles,
  X,
  Zap,
} from 'lucide-react'
import { createIcon, withIconSize } from './icon.tsx'

/**
 * Each wrapper is made once, when the module loads, so React sees the same component type on every
 * render. Making one inside a component would remount the icon each time. Without a `size` an icon
 * gets 16 pixels and a stroke of 30 / 16 = 1.875 grid units, which is 1.25 pixels on screen; at 12
 * pixels the stroke is 2.5 units, again 1.25 pixels. Callers know only the name on the left, so
 * another drawing can be put in on the right without touching them.
 */
export const AddFileIcon = withIconSize(Paperclip)
export const AlertIcon = withIconSize(CircleAlert)
export const ArchiveIcon = withIconSize(Archive)
export const ArrowDownIcon = withIconSize(ArrowDown)
export const ArrowLeftIcon = withIconSize(ArrowLeft)
export const ArrowRightIcon = withIconSize(ArrowRight)
export const AtIcon = withIconSize(AtSign)
/**
 * `File`, like `Image` and `History` further down, is the imported drawing here and hides the
 * browser's global of that name throughout this module.
 */
export const BlankIcon = withIconSize(File)
export const BookIcon = withIconSize(BookOpen)
export const BoxIcon = withIconSize(Box)
export const CameraIcon = withIconSize(Camera)
export const ChatIcon = withIconSize(MessageSquare)
export const PlusCircleIcon = withIconSize(CirclePlus)
export const CheckCircleIcon = withIconSize(CircleCheck)
export const CheckIcon = withIconSize(Check)
export const ChevronDownIcon = withIconSize(ChevronDown)
export const ChevronLeftIcon = withIconSize(ChevronLeft)
export const ChevronRightIcon = withIconSize(ChevronRight)
export const ClockIcon = withIconSize(Clock)
export const CloseIcon = withIconSize(X)
export const CloudIcon = withIconSize(Cloud)
export const CodeIcon = withIconSize(Code)
export const CommandIcon = withIconSize(SquareSlash)
export const CompactIcon = withIconSize(FoldVertical)
export const CopyIcon = withIconSize(Copy)
export const CropIcon = withIconSize(Crop)
export const CursorIcon = withIconSize(MousePointer2)
export const DatabaseIcon = withIconSize(Database)
export const DiceIcon = withIconSize(Dice5)
export const DownloadIcon = withIconSize(Download)
export const DuplicateIcon = withIconSize(CopyPlus)
export const EditIcon = withIconSize(Pencil)
export const EraserIcon = withIconSize(Eraser)
export const ExternalLinkIcon = withIconSize(ExternalLink)
export const EyeIcon = withIconSize(Eye)
export const FileCodeIcon = withIconSize(FileCode)
export const FileTextIcon = withIconSize(FileText)
export const FilmIcon = withIconSize(Film)
export const FolderIcon = withIconSize(Folder)
export const FolderOpenIcon = withIconSize(FolderOpen)
export const FullscreenIcon = withIconSize(Expand)
export const GalleryIcon = withIconSize(Images)
export const GamepadIcon = withIconSize(Gamepad2)
export const GlobeIcon = withIconSize(Globe)
export const GridIcon = withIconSize(LayoutGrid)
export const GripIcon = withIconSize(GripHorizontal)
export const GroupIcon = withIconSize(Group)
export const HandIcon = withIconSize(Hand)
export const HashIcon = withIconSize(Hash)
export const HeartIcon = withIconSize(Heart)
export const HistoryIcon = withIconSize(History)
export const HomeIcon = withIconSize(House)
export const ImageIcon = withIconSize(Image)
export const ImportIcon = withIconSize(Import)
export const InfoIcon = withIconSize(Info)
export const KeyIcon = withIconSize(KeyRound)
export const LayersIcon = withIconSize(Layers)
export const ListIcon = withIconSize(List)
/**
 * This and the next icon draw opposite states of one control, so exchange their drawings together.
 */
export const MaximizeIcon = withIconSize(Maximize2)
export const MinimizeIcon = withIconSize(Minimize2)
export const MonitorIcon = withIconSize(Monitor)
export const MoreIcon = withIconSize(Ellipsis)
export const MusicIcon = withIconSize(Music)
export const MutedIcon = withIconSize(VolumeX)
export const NewChatIcon = withIconSize(MessageSquarePlus)
export const PaletteIcon = withIconSize(Palette)
export const PasteIcon = withIconSize(ClipboardPaste)
export const PauseIcon = withIconSize(Pause)
export const PersonIcon = withIconSize(CircleUserRound)
export const PhoneIcon = withIconSize(Smartphone)
export const PickIcon = withIconSize(SquareDashedMousePointer)
export const PlanIcon = withIconSize(ListTodo)
export const PlayIcon = withIconSize(Play)
export const PlugIcon = withIconSize(Plug)
export const PlusIcon = withIconSize(Plus)
export const PowerIcon = withIconSize(Power)
export const ProcessorIcon = withIconSize(Cpu)
export const PublishIcon = withIconSize(CloudUpload)
export const QuestionIcon = withIconSize(CircleQuestionMark)
export const ReapplyIcon = withIconSize(Redo2)
export const RefreshIcon = withIconSize(RefreshCw)
export const ResetSizeIcon = withIconSize(Scaling)
export const RobotIcon = withIconSize(Bot)
export const RouteIcon = withIconSize(Route)
export const RunningIcon = withIconSize(Footprints)
export const SaveIcon = withIconSize(Save)
export const ScissorsIcon = withIconSize(Scissors)
export const SearchIcon = withIconSize(Search)
/**
 * The wrapper takes its `displayName` from the drawing, so React's developer tools show this one
 * under the name of the arrow, not as `SendIcon`.
 */
export const SendIcon = withIconSize(ArrowUp)
export const ServerIcon = withIconSize(Server)
export const SettingsIcon = withIconSize(Settings)
export const ShareIcon = withIconSize(Share)
export const ShuffleIcon = withIconSize(Shuffle)
export const SidebarIcon = withIconSize(PanelLeft)
export const SparklesIcon = withIconSize(Sparkles)
export const SkillIcon = withIconSize(WandSparkles)
export const SlidersIcon = withIconSize(SlidersHorizontal)
export const SplitIcon = withIconSize(Columns2)
export const SteerIcon = withIconSize(CornerDownRight)
export const StopIcon = withIconSize(Square)
export const TableIcon = withIconSize(Table2)
export const TabletIcon = withIconSize(Tablet)
export const TerminalIcon = withIconSize(SquareTerminal)
export const TextIcon = withIconSize(Type)
export const ToggleIcon = withIconSize(ToggleLeft)
export const ToolboxIcon = withIconSize(Toolbox)
export const TrashIcon = withIconSize(Trash2)
export const UndoIcon = withIconSize(Undo2)
export const UngroupIcon = withIconSize(Ungroup)
export const UploadIcon = withIconSize(Upload)
export const UserIcon = withIconSize(UserRound)
export const UsersIcon = withIconSize(Users)
export const VideoIcon = withIconSize(Clapperboard)
export const VolumeIcon = withIconSize(Volume2)
export const WarningIcon = withIconSize(TriangleAlert)
export const ZapIcon = withIconSize(Zap)

/**
 * Centred on the 24-unit grid, the ring reaches from 3 to 21 and leaves 3 units on each side for
 * the outer half of the stroke. The icons below share it, so one can replace another without a
 * jump. Sharing the object works because its attributes are copied into each element.
 */
const RING = { cx: 12, cy: 12, r: 9 }

/**
 * The name also becomes the class `icon-circle` on the svg, so renaming an icon changes what style
 * sheets can select.
 */
export const CircleIcon = createIcon('circle', [['circle', RING]])
/**
 * The dot is filled with the text colour and has no stroke, which keeps its radius at 3. A stroke
 * would add half its width: 1.25 units at 12 pixels.
 */
export const CircleDotIcon = createIcon('circle-dot', [
  ['circle', RING],
  ['circle', { cx: 12, cy: 12, r: 3, fill: 'currentColor', stroke: 'none' }],
])
/**
 * A faint full ring lies under a quarter arc that runs from the top (12, 3) to the right (21, 12).
 * The arc repeats the ring's radius of 9 in its path, so a change to `RING` must be made there
 * too. The shapes themselves don't move; the svg carries the extra class `spin` for that.
 */
export const SpinnerIcon = createIcon(
  'spinner',
  [
    ['circle', { ...RING, opacity: 0.25 }],
    ['path', { d: 'M12 3a9 9 0 0 1 9 9' }],
  ],
  'spin',
)
/**
 * The lines start and end at the circles' edges, so moving a circle means changing the path. The
 * trunk runs from 5 + 2.5 = 7.5 down to 19 - 2.5 = 16.5. The branch leaves the right circle at 7 +
 * 2.5 = 9.5 and ends at (8.5, 17.5), close enough to the lower circle for the strokes to touch.
 */
export const GitBranchIcon = createIcon('git-branch', [
  ['circle', { cx: 6, cy: 5, r: 2.5 }],
  ['circle', { cx: 6, cy: 19, r: 2.5 }],
  ['circle', { cx: 18, cy: 7, r: 2.5 }],
  ['path', { d: 'M6 7.5v9M18 9.5c0 4-3.5 5-9.5 8' }],
])
