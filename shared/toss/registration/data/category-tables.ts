/*
 * Written by `npm run toss-categories`, which asks a seller center that a person has logged in to: only Toss knows its
 * numbers. What is missing here is not missed much: Toss then proposes a category itself.
 */

/** The number and the path of each leaf, in ascending order. */
export const TOSS_LEAVES = `14821 가구/홈데코 > 가구 > 가구부속자재
16451 가전/디지털 > TV/영상가전 > 블루레이/DVD/DivX > DVD
19769 가전/디지털 > 컴퓨터/게임/SW > 노트북 > 노트북
24133 생활용품 > 청소용품 > 걸레/밀대/청소포 > 밀대/청소포
24175 생활용품 > 청소용품 > 청소솔/스틱
24661 스포츠/레져 > 구기스포츠 > 하키 > 하키세트/용품`

/** Leaves of SmartStore, each followed by the leaf of Toss. */
export const NAVER_TOSS_CATEGORY_MAP = `50000021 24661
50000022 24661
50000151 19769
50000222 16451`

/** Leaves of 11번가, each followed by the leaf of Toss. */
export const ELEVEN_TOSS_CATEGORY_MAP = ``
